#include "core/device/kex_encode_options.h"

#include "core/adapter/platform_info.h"
#include "core/device/decode_caps_query.h"
#include "core/device/device_shell.h"
#include "core/device/setting_override.h"
#include "core/settings/driver_settings.h"
#include "gpu/family/gpu.h"
#include "gpu/family/kex_family_limits.h"

namespace roz {
namespace {

constexpr u32 kFirstOptimizedYear = 2016;

void OverrideModeBit(const VideoDevice& device, SettingId id, KexMode mode, u32& mask) {
  bool isOn = (mask & mode) != 0;
  OverrideWhenSet(device, id, isOn);
  mask = isOn ? mask | mode : mask & ~u32(mode);
}

}  // namespace

Result KexEncodeOptions::Initialize(VideoDevice* device) {
  DecodeCapsQuery* const caps = device->decodeCapsQuery.get();
  KexFamilyLimits* const limits = device->kexLimits.get();
  if (caps == nullptr || limits == nullptr || caps->Initialize(device) != kResultOk ||
      limits->Initialize(device) != kResultOk) {
    return kResultFailed;
  }
  numInstances = caps->encoderInstances;
  enableYuvCopy = caps->available;
  capsFlag = caps->capsFlag;
  contextBasedPowerManagement = true;
  ReadEncoder(device->shell->gpu->kex);

  const AdapterDescription& adapter = device->shell->platform->adapter;
  takesSwizzleModes = adapter.usesSwizzleModes != 0;
  if (adapter.year >= kFirstOptimizedYear) {
    const auto isSet = [&](SettingId id) { return device->GetSettingValue(id) != 0; };
    bigSwOptimizationP2 = isSet(kSetting_KEXBigSWSkypeOptimizationP2Enable) && adapter.isOrxCpu;
    bigSwOptimizationMode = isSet(kSetting_KEXBigSWSkypeOptimizationEnable) ? 7
                            : twoPipeModeDisabled                           ? 3
                                                                            : 0;
  }
  ReadSettings(*device);
  return kResultOk;
}

void KexEncodeOptions::ReadSettings(const VideoDevice& device) {
  OverrideModeBit(device, kSetting_KEXForceH264Full, kKexFull, modeMask);
  OverrideModeBit(device, kSetting_KEXForceH264SVC, kKexSvc, modeMask);
  OverrideModeBit(device, kSetting_KEXForceH264Entropy, kKexEntropy, modeMask);
  OverrideModeBit(device, kSetting_KEXForceH264Display, kKexDisplay, modeMask);
  const u32 instances = device.GetSettingValue(kSetting_KEXForceNumInstances);
  if (instances <= 2) numInstances = instances;
  if (numInstances == 0) modeMask = 0;

  OverrideWhenSet(device, kSetting_KEXDisableTaskSubmission, disableTaskSubmission);
  OverrideWhenSet(device, kSetting_KEXMinNumOutputsH264Full, minOutputsFull);
  OverrideWhenSet(device, kSetting_KEXNumFeedbackH264Full, numFeedbackFull);
  OverrideWhenSet(device, kSetting_KEXMinNumOutputsH264Entropy, minOutputsEntropy);
  OverrideWhenSet(device, kSetting_KEXNumFeedbackH264Entropy, numFeedbackEntropy);
  OverrideWhenSet(device, kSetting_KEXMinNumOutputsH264Display, minOutputsDisplay);
  OverrideWhenSet(device, kSetting_KEXNumFeedbackH264Display, numFeedbackDisplay);
  OverrideWhenSet(device, kSetting_KEXNumTasksH264Display, numTasksDisplay);
  OverrideWhenSet(device, kSetting_KEXRefTilingFormat, refTilingFormat);
  OverrideWhenSet(device, kSetting_KEXExtraFeedbackSize, extraFeedbackSize);
  OverrideWhenSet(device, kSetting_KEXEnableIBPlayback, enableIbPlayback);
  OverrideWhenSet(device, kSetting_KEXDEMEnforceHRD, enforceHrd);
  OverrideWhenSet(device, kSetting_KEXEnableYUVCopy, enableYuvCopy);
  OverrideWhenSet(device, kSetting_KEXForceYUVCopyEnable, yuvCopyEnable);
  yuvCopyEnable = yuvCopyEnable && enableYuvCopy;
  OverrideWhenSet(device, kSetting_KEXEnableContextBasedPowerManagement,
                  contextBasedPowerManagement);
  if (!enableIbPlayback) OverrideWhenSet(device, kSetting_KEXEnableIBDumping, enableIbDumping);

  disablePowerControl = device.GetSettingValue(kSetting_KEXDisableVoltane) != 0;
  if (disablePowerControl) enginePowerFlag = false;
  OverrideWhenSet(device, kSetting_KEXTossPoints, tossPoints);
  if (!twoPipeModeDisabled) {
    OverrideWhenSet(device, kSetting_KEXForceTwoPipeModeDisabled, twoPipeModeDisabled);
  }
  if (!mbOffloadingDisabled) {
    OverrideWhenSet(device, kSetting_KEXForceMBOffloadingDisabled, mbOffloadingDisabled);
  }
  if (!reservedVmCacheDisabled) {
    OverrideWhenSet(device, kSetting_KEXForceReservedVMCacheDisabled, reservedVmCacheDisabled);
  }
  OverrideWhenSet(device, kSetting_KEXEnableASW, enableAsw);

  const char* const path = device.shell->settings->GetText(kText_KEXFWStatsDumpPath);
  if (path == nullptr) return;
  firmwareStatsDumpPath = path;
  firmwareStatsDump = *path != 0;
}

void KexEncodeOptions::ReadEncoder(const GpuKexEncoder& encoder) {
  if (encoder.generation != 0) {
    modeMask = kKexFull | kKexSvc | kKexEntropy | kKexDisplay;
    minOutputsFull = minOutputsDisplay = 3;
    numFeedbackFull = numFeedbackDisplay = 16;
    minOutputsEntropy = 12;
    numFeedbackEntropy = 64;
    numTasksDisplay = 6;
  }
  if (encoder.isExtended) {
    videoClocks[0] = 60000;
    videoClocks[1] = 50000;
  }
  if (encoder.tilesReferences) refTilingFormat = 2;
  enginePowerFlag = encoder.asksForPower;
  twoPipeModeDisabled = !encoder.hasTwoPipes;
  mbOffloadingDisabled = !encoder.offloadsMacroblocks;
  reservedVmCacheDisabled = !encoder.hasReservedCache;
  hasAsw = encoder.copiesInput;
}

}  // namespace roz
