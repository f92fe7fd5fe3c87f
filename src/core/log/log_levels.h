#pragma once

#include <span>

#include "platform/types.h"

namespace roz {

// The groups of log categories, in the order of their bytes in the setting "DebugLogLevels". Nobody
// logs in the categories of those without a name.
enum LogArea : u8 {
  kLogAreaDevices,
  kLogAreaResources,
  kLogAreaDeviceWorker,
  kLogArea3,
  kLogAreaHandleTables,
  kLogAreaCapManager,
  kLogAreaCapCore,
  kLogAreaCodecs,
  kLogAreaVideoProcess,
  kLogAreaFilters,
  kLogAreaDeviceContexts,
  kLogAreaStreamDescs,
  kLogAreaCompose,
  kLogAreaShaders,
  kLogAreaBlits,
  kLogAreaPlatform,
  kLogArea16,
  kLogArea17,
  kLogAreaThreads,
  kLogAreaCapDescription,
  kLogAreaFeatureState,
  kLogAreaCapEvents,
  kLogAreaCount
};

// What may be logged, a byte of level bits for each area of the library and some finer groups.
// Log sites ask for bit 0.
struct LogLevels {
  u8 areas[kLogAreaCount] = {};
  u8 categories[23] = {};  // on top of the area's, for the first categories
  u8 decoders[6] = {};
  u8 encoders[4] = {};
  u8 videoProcessing[5] = {};

  void SetDefaults();  // of the areas
  u8 GetCategoryLevel(u32 category) const;
};

// Two hexadecimal digits give a byte; bytes without digits become 0.
void ParseHexBytes(const char* text, std::span<u8> bytes);

// Whether one of the level bits in the mask is set. Devices bring these levels with their settings
// (DriverSettings::ApplyLogLevels); without a device the defaults hold.
bool IsDumpWanted(u32 mask, u32 decoder);
bool TestVpLogLevel(u32 mask, u32 index);

}  // namespace roz
