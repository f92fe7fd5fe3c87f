#pragma once

#include "decode/codecs/codec_decoder.h"
#include "decode/codecs/dxva_mpeg_records.h"

namespace roz {

// What the decoder block must know of an MPEG-4 Part 2 picture. Members are named by the fields of
// the bitstream.
struct Mpeg4ParameterBlock {
  u32 decodedPicture = 0, forwardReference = 0, backwardReference = 0;
  u32 word12 = 3;

  u8 profileAndLevel = 0, layerVersion = 0, layerShape = 0, pad19 = 0;
  u16 width = 0, height = 0;  // whole macroblocks
  u16 timeIncrementResolution = 0, pad26 = 0;
  u32 flags = 0;
  u8 quantizerType = 0, pad33[3] = {};
  QuantizerMatrices matrices;
  u8 spriteEnable = 0, pad165[3] = {};
  u16 spriteRectangle[4] = {};
  u8 warpingPointCount = 0, warpingAccuracy = 0, spriteBrightnessChange = 0, lowLatencySprite = 0;
  u32 word180 = 0;
  u8 byte184 = 0, pad185[3] = {};

  // Only of the public profile.
  u8 hasDistances = 0, codingType = 0, quantizer = 0, coded = 0, roundingType = 0,
     intraDcVlcThreshold = 0, topFieldFirst = 0, alternateVerticalScan = 0, forwardFCode = 0,
     backwardFCode = 0, pad198[2] = {};
  u32 trb[2] = {}, trd[2] = {};
};
static_assert(sizeof(Mpeg4ParameterBlock) == 216);

// Pictures of the advanced simple profile, without global motion compensation.
class KdxMpeg4Decoder : public KdxCodecDecoder {
 public:
  KdxMpeg4Decoder(const DecodeFamilyTraits& traits, u32 width, u32 height);

 protected:
  KdxSectionSize GetParameterSection() const override { return {kSectionMpeg4, sizeof(block_)}; }
  u64 GetDpbSize() const override { return 0x1E00000; }  // for the largest picture
  Result CreateResources(VideoDevice* device) override;
  Result ProcessBuffer(ResourceFormat kind, const u8* data, u32 size) override;
  Result ProcessBitstream(VideoDevice* device, const u8* data, u32 size, const u8* slices,
                          u32 slicesSize) override;
  Result PrepareFrame(VideoDevice* device) override;
  void OnOutputAssigned(KdxOutputEntry* entry) override;
  Result RecordStatus(const DecodeFeedback& feedback, const KdxOutputEntry& entry) override;

  virtual u32 GetStatusBytes() const { return sizeof(DxvaPictureStatus); }
  virtual void AddStatus(const DecodeFeedback& feedback, const KdxOutputEntry& entry);

  // Takes the numbers of a picture with its block.
  Result SetPicture(u32 feedbackNumber, u32 width, u32 height, const Mpeg4ParameterBlock& block);

 private:
  Result SetMatrices(const u8* data, u32 size);

  Mpeg4ParameterBlock block_;
};

// The same for hosts with private picture parameters, which hold the matrices as well.
class KdxMpeg4AltDecoder : public KdxMpeg4Decoder {
 public:
  KdxMpeg4AltDecoder(const DecodeFamilyTraits& traits, u32 width, u32 height);

 protected:
  Result ProcessBuffer(ResourceFormat kind, const u8* data, u32 size) override;
  u32 GetStatusBytes() const override;
  void AddStatus(const DecodeFeedback& feedback, const KdxOutputEntry& entry) override;
};

}  // namespace roz
