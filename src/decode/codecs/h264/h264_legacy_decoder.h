#pragma once

#include "decode/codecs/h264/h264_decoder.h"

namespace roz {

// The first generation of H.264 decoding: one buffer holds all that the decoder block keeps.
class KdxH264LegacyDecoder final : public KdxH264DecoderBase {
 public:
  KdxH264LegacyDecoder(const DecodeFamilyTraits& traits, u32 width, u32 height);

 protected:
  u64 GetDpbSize() const override;
  u32 GetAlignedWidth(u32) const override { return 0; }
  Result CreateResources(VideoDevice* device) override;
};

}  // namespace roz
