#include "core/device/decode_buffer_options.h"

#include <algorithm>

#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "core/settings/driver_settings.h"
#include "gpu/family/gpu_family_caps.h"

namespace roz {
namespace {

// "GetVS" switches statistics on only for who knows its key.
constexpr u32 kStatisticsKey = 0x5A000000, kStatisticsCode = 0x5A0000C4;

constexpr u64 kLevel51Memory = 256u << 20;

}  // namespace

Result DecodeBufferOptions::Initialize(DeviceShell& shell) {
  if (isInitialized_) return kResultOk;
  inputBufferCount = 32;
  disableRenaming = false;
  bitstreamBufferType = 2;
  inverseTransformBufferType = 2;
  useIntermediateBuffers = false;
  preissueBlt = true;
  adtMode = 2;
  adtGartSurfaces = 16;
  h264Level51Mode = ChooseH264Level51Mode(shell);
  delayedCreate = false;
  const Result result = LoadSettings(shell);
  isInitialized_ = result == kResultOk;
  return result;
}

Result DecodeBufferOptions::LoadSettings(DeviceShell& shell) {
  const DriverSettings& settings = *shell.settings;
  const auto readWord = [&](SettingId id, u32& field, u32 largest = kSettingUnset - 1) {
    const u32 value = settings.GetValue(id);
    if (value <= largest) field = value;
  };
  const auto readSwitch = [&](SettingId id, bool& field) {
    const u32 value = settings.GetValue(id);
    if (value != kSettingUnset) field = value != 0;
  };
  readWord(kSetting_HWKDX_NumInputBuffers, inputBufferCount);
  const u32 threaded = settings.GetValue(kSetting_EnableDx9MTDecoder);
  if (threaded != kSettingUnset && threaded != 0) delayedCreate = true;
  readSwitch(kSetting_HWKDX_DisableRenaming, disableRenaming);
  readWord(kSetting_HWKDX_BitstreamBufferType, bitstreamBufferType, 2);
  readWord(kSetting_HWKDX_IDCTBufferType, inverseTransformBufferType, 2);
  readSwitch(kSetting_HWKDX_UseIntermediateBuffers, useIntermediateBuffers);
  readSwitch(kSetting_ADT_PreissueBlt, preissueBlt);
  readWord(kSetting_ADT_NumGartSurfaces, adtGartSurfaces);
  adtGartSurfaces = std::clamp(adtGartSurfaces, 1u, 64u);
  readWord(kSetting_ADT_Mode, adtMode, 2);
  readWord(kSetting_HWKDX_TossPoints, tossPoints);
  readSwitch(kSetting_HWKDX_DelayedCreate, delayedCreate);
  readWord(kSetting_KDXDecodePerformanceMode, decodePerformanceMode);

  const u32 statistics = settings.GetValue(kSetting_GetVS);
  if (statistics != kSettingUnset && (statistics & kStatisticsKey) == kStatisticsKey) {
    statisticsFlags = statistics ^ kStatisticsCode;
  }
  return kResultOk;
}

bool DecodeBufferOptions::CopiesWordsWithCpu(const DeviceShell& shell) const {
  return shell.familyCaps->adtEnabled && shell.platform->adapter.isOrxCpu;
}

u32 DecodeBufferOptions::GetSurfaceCreationFlags(const DeviceShell&) const { return 0; }

u32 DecodeBufferOptions::GetSurfaceUsage(const DeviceShell& shell) const {
  return shell.familyCaps->traits.regions.target;
}

// No family does.
bool DecodeBufferOptions::NeedsTrailerCommand(const DeviceShell&) const { return false; }

u32 DecodeBufferOptions::GetCommandAlignment(const DeviceShell& shell) const {
  return shell.familyCaps->traits.commandAlignment;
}

u32 ChooseH264Level51Mode(const DeviceShell& shell) {
  const u32 setting = shell.settings->GetValue(kSetting_HWKDX_H264Level51Support);
  u32 mode = 0;
  if (setting == kSettingUnset || setting == 2) mode = 2;
  if (setting == 1) mode = 1;
  return shell.platform->adapter.memorySize < kLevel51Memory ? 0 : mode;
}

}  // namespace roz
