#pragma once

#include "core/device/video_device.h"

namespace roz {

// A registry setting replaces the field only when somebody has set it.
inline void OverrideWhenSet(const VideoDevice& device, SettingId id, u32& field) {
  const u32 value = device.GetSettingValue(id);
  if (value != kSettingUnset) field = value;
}

inline void OverrideWhenSet(const VideoDevice& device, SettingId id, bool& field) {
  const u32 value = device.GetSettingValue(id);
  if (value != kSettingUnset) field = value != 0;
}

}  // namespace roz
