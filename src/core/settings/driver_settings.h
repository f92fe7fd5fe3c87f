#pragma once

#include <algorithm>
#include <iterator>

#include "core/forward.h"
#include "core/root_object.h"
#include "core/settings/setting_ids.h"

namespace roz {

// The settings of one adapter: a word for each SettingId and some texts, from the registry as it
// was when the shell came up. Most callers write device->GetSettingValue(id).
class DriverSettings : public RootObject {
 public:
  DriverSettings() { std::fill(std::begin(values), std::end(values), kSettingUnset); }

  u32 GetValue(SettingId id) const;
  const char* GetText(TextSettingId id) const;  // null unless the registry gave one

  // Defaults, then what the registry says. Fails, with the defaults, when the path of the adapter's
  // key names no place in the registry; the key itself may be missing.
  Result ReadSettings(const char* adapterPath);

  // Each shell brings its levels to the logger before it works, and takes its leave at the end.
  void ApplyLogLevels();
  void ReleaseLogLevels();

  // A registry value below the local machine by way of the kernel driver: reads, and writes. Type 1
  // is text, which Query answers in single bytes.
  Result QueryRegistryValue(VideoDevice* device, const char* name, void* buffer, u32 bytes,
                            const char* subKey, u32 type);
  Result SendRegistryEscape(VideoDevice* device, const char* name, const void* buffer, u32 bytes,
                            const char* subKey, u32 type);

  u32 values[kSettingCount];  // by id; tests write them

 private:
  struct TextSetting {
    bool isPresent = false;
    char text[256] = {};
  };

  Result ReadKey(const char* path, const char* subKey);
  void ApplyRegistryValue(const char* name, const char* text);

  TextSetting texts_[kTextSettingCount];
  bool hasAppliedLogLevels_ = false;
};

}  // namespace roz
