#pragma once

#include "core/forward.h"
#include "core/root_object.h"
#include "core/settings/setting_ids.h"

namespace roz {

// Registry values; most callers write device->GetSettingValue(id).
class DriverSettings : public RootObject {
 public:
  DriverSettings() {
    for (u32& value : values) value = kSettingUnset;
  }
  u32 values[465];
  u32 GetValue(SettingId) const;             // by id; tests write them
  const char* GetText(TextSettingId) const;  // null unless the registry gave one
  Result ReadSettings(const char* adapterPath);
  void ApplyLogLevels() const;    // by each shell, before it works
  void ReleaseLogLevels() const;  // and when it is gone
  // By the kernel driver; type 1 = text
  Result QueryRegistryValue(VideoDevice*, const char* name, void* buffer, u32 bytes,
                            const char* subKey, u32 type);
  Result SendRegistryEscape(VideoDevice*, const char* name, const void* buffer, u32 bytes,
                            const char* subKey, u32 type);  // writes
};

}  // namespace roz
