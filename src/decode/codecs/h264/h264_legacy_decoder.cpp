#include "decode/codecs/h264/h264_legacy_decoder.h"
#include "platform/rounding.h"

namespace roz {

KdxH264LegacyDecoder::KdxH264LegacyDecoder(const DecodeFamilyTraits& traits, u32 width, u32 height)
    : KdxH264DecoderBase(traits, width, height) {
  parameters_.tellsReferenceFlags = false;
}

u64 KdxH264LegacyDecoder::GetDpbSize() const {
  constexpr u32 kMacroblockBytes = 384, kMacroblockRowBytes = 32;
  const u64 macroblocks = GetMacroblocks();
  const u64 pictureBytes =
      macroblocks * kMacroblockWorkBytes + RoundUp(macroblocks * kMacroblockBytes, 1024);
  return pictureBytes * CountPictures() + RoundUp(macroblocks * kMacroblockRowBytes, 64);
}

// Buffers for the largest level may not fit into the memory.
Result KdxH264LegacyDecoder::CreateResources(VideoDevice* device) {
  ChooseSmallBitstream(device);
  ChooseLevel(device);
  const Result result = KdxH264DecoderBase::CreateResources(device);
  if (result == kResultOk || IsLevelLimited()) return result;
  LimitLevel();
  return KdxH264DecoderBase::CreateResources(device);
}

}  // namespace roz
