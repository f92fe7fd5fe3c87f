#pragma once

#include "decode/codecs/codec_decoder.h"
#include "decode/codecs/dxva_mpeg_records.h"

namespace roz {

// What the decoder block must know of an MPEG-2 picture.
struct Mpeg2ParameterBlock {
  u32 decodedPicture = 0, forwardReference = 0, backwardReference = 0;
  bool hasMatrix[2] = {};  // else the standard's own
  u16 pad14 = 0;
  QuantizerMatrices matrices;
  u8 constant144 = 72, chromaFormat = 0;
  u8 codingType = 0;  // 1 intra, 2 predicted, 3 from both sides
  u8 reserved = 0;
  u8 fCodes[4] = {};
  u8 intraDcPrecision = 0, pictureStructure = 0, topFieldFirst = 0, framePredictionOnly = 0,
     concealmentVectors = 0, quantizerScaleType = 0, intraVlcFormat = 0, alternateScan = 0;
};
static_assert(sizeof(Mpeg2ParameterBlock) == 160);

// Pictures of MPEG-2 and MPEG-1. It reports no status.
class KdxMpeg2Decoder : public KdxCodecDecoder {
 public:
  KdxMpeg2Decoder(const DecodeFamilyTraits& traits, u32 width, u32 height);

 protected:
  KdxSectionSize GetParameterSection() const override { return {kSectionMpeg2, sizeof(block_)}; }
  u64 GetDpbSize() const override;
  Result ProcessBuffer(ResourceFormat kind, const u8* data, u32 size) override;
  Result PrepareFrame(VideoDevice* device) override;

 private:
  Result SetPicture(const DxvaPictureParameters& picture);
  Result SetMatrices(const u8* data, u32 size);

  Mpeg2ParameterBlock block_;
};

}  // namespace roz
