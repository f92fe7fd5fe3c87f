#include "core/device/encoder_options.h"

#include "core/adapter/platform_info.h"
#include "core/device/decode_caps_query.h"
#include "core/device/device_shell.h"
#include "core/device/setting_override.h"
#include "frontend/video_guids.h"
#include "gpu/family/family_features.h"
#include "gpu/family/gpu_family_factory.h"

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

}  // namespace

Result XepEncodeOptions::Initialize(VideoDevice* device) {
  const DeviceShell& shell = *device->shell;
  FamilyFeatureDefaults* const family = shell.featureDefaults.get();
  if (family == nullptr || family->Initialize(device) != kResultOk) return kResultFailed;

  hevcAvailable = family->features[1] && DecodesHevc(shell);
  h264Available = family->features[2];
  qmcFlag = family->features[3];
  qmc2Flag = family->features[4];
  qmc3Flag = family->features[5];
  inputTiling = family->features[6];
  capabilityWordV = family->rateA;
  capabilityWordH = family->rateB;
  pictureStatistics = family->features[18] && HasPictureStatistics(shell.platform->adapter);
  prefersOwnSwizzle = family->features[19];
  aswAvailable = family->features[20];
  multiSlice = family->features[21];
  qpMap = family->features[22];
  encodes8K = family->features[23];
  localMemory = family->features[24];
  resourceSetOptOut = family->features[26];
  fifthMethod = family->features[27];
  thirdMode = family->features[28];
  largePictureStatistics = family->features[29];
  instance = family->selectedTarget;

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
  smibs = device->GetSettingValue(kSetting_XepEnableSMIBS) != 0;
  commandDump = device->GetSettingValue(kSetting_XepEnableCommandDump) != 0;
  logDump = device->GetSettingValue(kSetting_XepEnableLogDump) != 0;
  return kResultOk;
}

Result LegacyHevcEncodeOptions::Initialize(VideoDevice* device) {
  const auto family = device->shell->factory->CreateFamilyFeatureFlags();
  if (family == nullptr) return kResultFailed;
  tilingForm = family->flagB;

  OverrideWhenSet(*device, kSetting_HevcEncWorstCaseNumOutputs, worstCaseNumOutputs);
  // The setting decides alone, whatever the family offers.
  hevcEncEnabled = device->GetSettingValue(kSetting_HevcEncEnable) != 0;
  commandModel = device->GetSettingValue(kSetting_HevcEncEnableCmodel) != 0;
  commandDump = device->GetSettingValue(kSetting_HevcEncEnableCommandDump) != 0;
  logDump = device->GetSettingValue(kSetting_HevcEncEnableLogDump) != 0;
  chromaWorkaround = device->GetSettingValue(kSetting_HevcEncEnableChromaBugWA) != 0;
  return kResultOk;
}

}  // namespace roz
