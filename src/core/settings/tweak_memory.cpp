#include "core/settings/tweak_memory.h"

#include "core/first_form.h"
#include "core/root_object.h"

namespace roz {

u32 UnscrambleSettingName(char* out, const char* name, u32 capacity) {
  ROZ_FIRST_FORM();
  return {};
}

Result TweakMemory::Open(const DriverSettings&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void TweakMemory::Close() { ROZ_FIRST_FORM(); }

u32 TweakMemory::GetUInt(const char* name, u32 value) const {
  ROZ_FIRST_FORM();
  return {};
}

i32 TweakMemory::GetInt(const char* name, i32 value) const {
  ROZ_FIRST_FORM();
  return {};
}

bool TweakMemory::GetBool(const char* name, bool value) const {
  ROZ_FIRST_FORM();
  return {};
}

f32 TweakMemory::GetFloat(const char* name, f32 value) const {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
