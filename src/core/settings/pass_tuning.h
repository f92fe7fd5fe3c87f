#pragma once

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/settings/tweak_memory.h"

namespace roz {

// The value, unless a tuning tool publishes another one under this name.
inline f32 Tune(const VideoDevice& device, const char* name, f32 value) {
  const TweakMemory* const tweaks = device.shell->tweaks.get();
  return tweaks != nullptr ? tweaks->GetFloat(name, value) : value;
}

inline i32 Tune(const VideoDevice& device, const char* name, i32 value) {
  const TweakMemory* const tweaks = device.shell->tweaks.get();
  return tweaks != nullptr ? tweaks->GetInt(name, value) : value;
}

inline bool Tune(const VideoDevice& device, const char* name, bool value) {
  const TweakMemory* const tweaks = device.shell->tweaks.get();
  return tweaks != nullptr ? tweaks->GetBool(name, value) : value;
}

}  // namespace roz
