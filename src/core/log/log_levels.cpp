#include "core/log/log_levels.h"

#include <algorithm>
#include <iterator>

#include "core/library_lifetime.h"
#include "core/log/trace_logger.h"
#include "core/settings/driver_settings.h"

namespace roz {
namespace {

struct CategoryRange {
  LogArea area;
  u8 first, last;
};

// Categories that stand in no range are never logged.
constexpr CategoryRange kCategoryRanges[] = {{kLogAreaDevices, 99, 100},
                                             {kLogAreaResources, 78, 78},
                                             {kLogAreaResources, 95, 95},
                                             {kLogAreaDeviceWorker, 65, 66},
                                             {kLogArea3, 75, 75},
                                             {kLogAreaHandleTables, 67, 74},
                                             {kLogAreaCapManager, 49, 50},
                                             {kLogAreaCapCore, 51, 51},
                                             {kLogAreaCapCore, 53, 53},
                                             {kLogAreaCodecs, 23, 29},
                                             {kLogAreaCodecs, 82, 82},
                                             {kLogAreaVideoProcess, 32, 35},
                                             {kLogAreaVideoProcess, 38, 39},
                                             {kLogAreaFilters, 0, 22},
                                             {kLogAreaDeviceContexts, 41, 41},
                                             {kLogAreaDeviceContexts, 44, 48},
                                             {kLogAreaStreamDescs, 96, 98},
                                             {kLogAreaCompose, 36, 38},
                                             {kLogAreaCompose, 40, 40},
                                             {kLogAreaShaders, 76, 77},
                                             {kLogAreaShaders, 79, 79},
                                             {kLogAreaBlits, 101, 101},
                                             {kLogAreaPlatform, 57, 64},
                                             {kLogArea16, 80, 81},
                                             {kLogArea16, 83, 83},
                                             {kLogArea16, 85, 85},
                                             {kLogArea16, 87, 88},
                                             {kLogArea17, 92, 94},
                                             {kLogAreaThreads, 56, 56},
                                             {kLogAreaCapDescription, 52, 52},
                                             {kLogAreaCapDescription, 54, 55},
                                             {kLogAreaFeatureState, 102, 103},
                                             {kLogAreaCapEvents, 104, 104}};

// What the devices of the process brought; guarded by LogConfigMutex.
LogLevels deviceLevels;
u32 deviceCount = 0;

LogLevels GetDeviceLevels() {
  const ScopedLock lock(LogConfigMutex());
  return deviceLevels;
}

u8 ParseHexDigit(char digit, u8 value) {
  if (digit >= '0' && digit <= '9') return u8(value << 4 | (digit - '0'));
  const char letter = char(digit | 0x20);
  if (letter >= 'a' && letter <= 'f') return u8(value << 4 | (letter - 'a' + 10));
  return value;
}

}  // namespace

void LogLevels::SetDefaults() { std::fill(std::begin(areas), std::end(areas), 0x61); }

u8 LogLevels::GetCategoryLevel(u32 category) const {
  u8 level = category < std::size(categories) ? categories[category] : 0;
  for (const CategoryRange& range : kCategoryRanges) {
    if (category >= range.first && category <= range.last) level |= areas[range.area];
  }
  return level;
}

void ParseHexBytes(const char* text, std::span<u8> bytes) {
  for (u8& byte : bytes) {
    byte = 0;
    for (u32 digit = 0; digit < 2 && *text != 0; ++digit) byte = ParseHexDigit(*text++, byte);
  }
}

bool IsDumpWanted(u32 mask, u32 decoder) {
  const LogLevels levels = GetDeviceLevels();
  return decoder < std::size(levels.decoders) && (levels.decoders[decoder] & mask) != 0;
}

bool TestVpLogLevel(u32 mask, u32 index) {
  const LogLevels levels = GetDeviceLevels();
  return index < std::size(levels.videoProcessing) && (levels.videoProcessing[index] & mask) != 0;
}

void DriverSettings::ApplyLogLevels() {
  GetTraceLogger().ApplySettings(*this);

  const ScopedLock lock(LogConfigMutex());
  if (!hasAppliedLogLevels_ && deviceCount++ == 0) deviceLevels.SetDefaults();
  hasAppliedLogLevels_ = true;
  const struct {
    TextSettingId setting;
    std::span<u8> bytes;
  } groups[] = {{kText_DebugLogLevels, deviceLevels.areas},
                {kText_VQDebugLogLevels, deviceLevels.categories},
                {kText_KdxDebugLogLevels, deviceLevels.decoders},
                {kText_KexDebugLogLevels, deviceLevels.encoders},
                {kText_VpDebugLogLevels, deviceLevels.videoProcessing}};
  for (const auto& [setting, bytes] : groups) {
    if (const char* text = GetText(setting)) ParseHexBytes(text, bytes);
  }
}

void DriverSettings::ReleaseLogLevels() {
  const ScopedLock lock(LogConfigMutex());
  if (hasAppliedLogLevels_ && --deviceCount == 0) deviceLevels = {};
  hasAppliedLogLevels_ = false;
}

}  // namespace roz
