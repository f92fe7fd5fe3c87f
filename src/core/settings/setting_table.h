#pragma once

#include <span>

#include "core/settings/setting_ids.h"

namespace roz {

struct SettingRow {
  SettingId id;
  const char* name;  // of the registry value
  u32 defaultValue;
};

extern const std::span<const SettingRow> kSettingTable;

const char* GetSettingName(SettingId id);         // null for a number without a name
const SettingRow* FindSetting(const char* name);  // in any case; null if there is none
// The number of the first setting with whose name this one begins; kSettingCount if there is none.
u32 FindSettingIndex(const char* name);

extern const char* const kTextSettingNames[];  // by TextSettingId

}  // namespace roz
