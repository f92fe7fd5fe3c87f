#pragma once

#include "core/settings/setting_ids.h"

namespace roz {

struct SettingRow {
  SettingId id;
  const char* name;  // of the registry value
  u32 defaultValue;
};

inline constexpr u32 kSettingRowCount = 462;
extern const SettingRow kSettingTable[kSettingRowCount];

const char* GetSettingName(SettingId id);  // null for a number without a name
// The number of the first setting with whose name this one begins; kSettingCount if there is none.
u32 FindSettingIndex(const char* name);

extern const char* const kTextSettingNames[kTextSettingCount];  // by TextSettingId

}  // namespace roz
