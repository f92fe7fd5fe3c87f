#pragma once

#include "decode/codecs/codec_decoder.h"
#include "decode/codecs/dxva_mpeg_records.h"

namespace roz {

// What the decoder block must know of a VC-1 picture.
struct Vc1ParameterBlock {
  u32 profile = 0;  // 2 advanced
  u32 word4 = 0;
  u32 sequenceFlags = 0, pictureFlags = 0;
  u32 pictureStructure = 0, chromaFormat = 0;
  u16 decodedPicture = 0, deblockedPicture = 0, forwardReference = 0, backwardReference = 0;
  u32 word32 = 0;
};
static_assert(sizeof(Vc1ParameterBlock) == 36);

// Pictures of all three VC-1 profiles.
class KdxVc1Decoder : public KdxCodecDecoder {
 public:
  KdxVc1Decoder(const DecodeFamilyTraits& traits, u32 width, u32 height);

 protected:
  KdxSectionSize GetParameterSection() const override { return {kSectionVc1, sizeof(block_)}; }
  u64 GetDpbSize() const override;
  Result CreateResources(VideoDevice* device) override;
  Result ProcessBuffer(ResourceFormat kind, const u8* data, u32 size) override;
  Result ProcessBitstream(VideoDevice* device, const u8* data, u32 size, const u8* slices,
                          u32 slicesSize) override;
  void OnOutputAssigned(KdxOutputEntry* entry) override;
  Result RecordStatus(const DecodeFeedback& feedback, const KdxOutputEntry& entry) override;

 private:
  bool isAdvanced_ = false;
  Vc1ParameterBlock block_;
};

}  // namespace roz
