#include "frontend/decoder_config.h"

#include <algorithm>
#include <bit>
#include <iterator>

#include "frontend/video_guids.h"
#include "gpu/family/codec_bits.h"
#include "gpu/family/gpu_family_caps.h"
#include "vp/picture_size.h"

namespace roz {

bool IsBeyondMpeg2Limit(const GpuFamilyCaps& caps, u32 codec, u32 width, u32 height) {
  return caps.mpeg2SdOnly && (codec & (kCodecMpeg2 | kCodecMpeg2Idct)) != 0 &&
         IsMidSizedPicture(width, height);
}

bool IsDecoderSizeOffered(const GpuFamilyCaps& caps, u32 codec, u32 width, u32 height) {
  // Channels have no pictures; whoever opens one may say anything here.
  constexpr u32 kChannels = kChannelEncode | kChannelPrivate | kChannelCompute | kChannelShaderTest;
  if ((codec & kChannels) == 0 && (width == 0 || height == 0)) return false;
  return caps.IsSizeSupported(width, height, codec) &&
         !IsBeyondMpeg2Limit(caps, codec, width, height);
}

Result GetDecoderConfigs(const GpuFamilyCaps& caps, u32 codec, u32* count, u64* ids) {
  const Result result = caps.GetCodecProfiles(codec, ids);
  *count = result == kResultOk ? u32(std::popcount(*ids)) : 0;
  return result;
}

Result GetDecoderConfig(const GpuFamilyCaps& caps, u32 profileId, DxvaDecodeConfig* out) {
  constexpr u32 kFirstWord = 3, kWordCount = 12, kTail = 15;
  DecoderConfigRecord record;
  const Result result = caps.GetProfileInfo(profileId, &record);
  if (result != kResultOk) return result;
  std::fill(std::begin(out->guids), std::end(out->guids), kNoEncryption);
  std::copy_n(record.words + kFirstWord, kWordCount, out->words);
  out->tail[0] = u16(record.words[kTail]);
  out->tail[1] = u16(record.words[kTail] >> 16);
  return kResultOk;
}

}  // namespace roz
