#include "core/device/encoder_options.h"

#include <algorithm>
#include <iterator>
#include <span>

#include "core/adapter/platform_info.h"
#include "core/device/decode_caps_query.h"
#include "core/device/device_shell.h"
#include "core/device/setting_override.h"
#include "frontend/video_guids.h"
#include "gpu/family/gpu.h"

namespace roz {
namespace {

bool DecodesHevc(const DeviceShell& shell) {
  return IsHevcDecodeGuidEnabled(shell, kDecodeHevcMain) ||
         IsHevcDecodeGuidEnabled(shell, kDecodeHevcMain10);
}

// The newest statistics came with the drivers of 2018.
bool HasPictureStatistics(const AdapterDescription& adapter) {
  return adapter.year >= 2019 || (adapter.year == 2018 && adapter.month != 0);
}

bool IsAmong(std::span<const ChipRange> chips, const AdapterDescription& adapter) {
  return std::ranges::any_of(chips, [&](const ChipRange& range) {
    return (range.deviceId == 0 || range.deviceId == adapter.deviceId) &&
           range.firstStepping <= adapter.asicAuxId && adapter.asicAuxId <= range.lastStepping;
  });
}

// The first engine that encodes, or 0.
u32 FindEncodingEngine(const AdapterDescription& adapter) {
  constexpr u32 kLacksEncoder = 2;
  const u32 count = std::min<u32>(adapter.engineCount, std::size(adapter.engines));
  for (u32 i = 0; i < count; ++i) {
    const AdapterEngineEntry& engine = adapter.engines[i];
    const bool encodes = engine.words[0] == 3 && engine.words[2] == 1;
    if (encodes && (engine.flags & kLacksEncoder) == 0) return i;
  }
  return 0;
}

}  // namespace

Result XepEncodeOptions::Initialize(VideoDevice* device) {
  const DeviceShell& shell = *device->shell;
  const GpuXepEncoder& encoder = shell.gpu->xep;
  const AdapterDescription& adapter = shell.platform->adapter;
  static_cast<XepFeatures&>(*this) = encoder.features;
  hevcAvailable = hevcAvailable && DecodesHevc(shell);
  pictureStatistics = pictureStatistics && HasPictureStatistics(adapter);
  if (IsAmong(encoder.lackingOwnSwizzle, adapter)) prefersOwnSwizzle = false;
  if (IsAmong(encoder.withLargeStatistics, adapter)) largePictureStatistics = true;
  instance = encoder.choosesInstance ? FindEncodingEngine(adapter) : 0;

  OverrideWhenSet(*device, kSetting_XepEnableHevc, hevcAvailable);
  OverrideWhenSet(*device, kSetting_XepEnableH264, h264Available);
  OverrideWhenSet(*device, kSetting_XepEnableQmc, qmcFlag);
  OverrideWhenSet(*device, kSetting_XepEnableQmc2, qmc2Flag);
  OverrideWhenSet(*device, kSetting_XepEnableQmc3, qmc3Flag);
  OverrideWhenSet(*device, kSetting_XepEnableAsw, aswAvailable);
  const u32 disableHevc = device->GetSettingValue(kSetting_XepDisableHevc63);
  if (hevcAvailable && disableHevc != kSettingUnset) hevcAvailable = disableHevc != 1;
  OverrideWhenSet(*device, kSetting_XepHevcFeedbackRingSize, feedbackRingSize);
  OverrideWhenSet(*device, kSetting_XepHevcNumWorstCaseOutputs, worstCaseOutputs);
  OverrideWhenSet(*device, kSetting_XepEnable8KEncoding, encodes8K);
  OverrideWhenSet(*device, kSetting_XepQmc3EncodeMemoryLocalPreferable, localMemory);
  OverrideWhenSet(*device, kSetting_XepQmc3EncodeInstance, instance);
  OverrideWhenSet(*device, kSetting_XepEnableQpMap, qpMap);
  logDump = device->GetSettingValue(kSetting_XepEnableLogDump) != 0;
  return kResultOk;
}

Result LegacyHevcEncodeOptions::Initialize(VideoDevice* device) {
  tilingForm = device->shell->gpu->hasSwizzleModes;

  OverrideWhenSet(*device, kSetting_HevcEncWorstCaseNumOutputs, worstCaseNumOutputs);
  // The setting decides alone, whatever the family offers.
  hevcEncEnabled = device->GetSettingValue(kSetting_HevcEncEnable) != 0;
  logDump = device->GetSettingValue(kSetting_HevcEncEnableLogDump) != 0;
  chromaWorkaround = device->GetSettingValue(kSetting_HevcEncEnableChromaBugWA) != 0;
  return kResultOk;
}

}  // namespace roz
