#pragma once

#include "core/forward.h"
#include "core/root_object.h"

#define ROZ_NAME_MARKER "roz-setting:"  // 12 bytes
#define ROZ_TWEAK(name) ROZ_NAME_MARKER name

namespace roz {

u32 UnscrambleSettingName(char* out, const char* name,
                          u32 capacity);  // takes the marker off; length, or 0 when it does not fit

// Names in the code are ROZ_TWEAK("Name"), also below "%s".
// Published tuning values; the default unless somebody publishes one.
class TweakMemory : public RootObject {
 public:
  Result Open(const DriverSettings&);
  void Close();
  u32 GetUInt(const char* name, u32 value) const;
  i32 GetInt(const char* name, i32 value) const;
  bool GetBool(const char* name, bool value) const;
  f32 GetFloat(const char* name, f32 value) const;
};

}  // namespace roz
