#include "decode/decode_family_traits.h"

#include <algorithm>

#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "gpu/family/codec_bits.h"
#include "gpu/family/gpu_family_caps.h"

namespace roz {

DecodeFamilyTraits::DecodeFamilyTraits(const GpuFamilyCaps& caps) {
  constexpr u32 kNewH264Codecs = 0x20;
  hasNewH264 = (caps.codecMask & kNewH264Codecs) != 0;
  hasMjpegEngine = caps.mjpegDecodeMode;
  usesAuxOutput = caps.arrayOfTextures;
  swapsBitstreamWords = caps.invertBitstreamEndian;

  accessesBuffersPhysically = caps.GetDecoderFlag(14);
  usesLargeFeedback = caps.GetDecoderFlag(16);
  usesSectionedMessages = caps.GetDecoderFlag(17);
  usesSectionedFeedback = caps.GetDecoderFlag(18);
  for (u32 section = 1; section <= 8; ++section) {
    hasFeedbackSection[section] = caps.GetDecoderFlag(18 + section);
  }
  keepsSurfaceTiling = caps.GetDecoderFlag(29);
  hasFilterTable = caps.GetDecoderFlag(31);
  usesReferenceLayout = caps.GetDecoderFlag(32);
  usesNewEngines = caps.GetDecoderFlag(36);

  arrayMode = caps.GetTileMode();
  tilingOverride = caps.GetTilingOverride();
  pitchAlignment = std::max(caps.GetRowAlignment(), 1u);
  tenBitPitchAlignment = caps.GetDecoderValue(2);
  synchronousFrames = caps.GetDecoderValue(3);

  messageRegion = caps.auxRegionA;
  feedbackRegion = caps.auxRegionB;
  scratchRegion = caps.auxRegionC;
  workRegion = caps.auxRegionD;
  bitstreamRegion = caps.bitstreamRegion;
  dpbRegion = caps.dpbRegion;
  targetRegion = caps.decodeTargetRegion;
}

EngineKind ChooseDecodeEngine(const DeviceShell& shell, u32 codec) {
  const DecodeFamilyTraits traits(*shell.familyCaps);
  const bool hasOwnEngine = codec == kCodecMjpeg && traits.hasMjpegEngine &&
                            shell.platform->adapter.directDecodeSubmission != 0;
  return hasOwnEngine ? traits.GetMjpegEngine() : traits.GetDecodeEngine();
}

}  // namespace roz
