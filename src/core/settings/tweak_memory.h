#pragma once

#include "core/forward.h"
#include "core/root_object.h"

// Names of tuning values carry a marker. In the code they are ROZ_TWEAK("Name"); where a name is
// put together, the marker comes first.
#define ROZ_NAME_MARKER "roz-setting:"  // 12 bytes
#define ROZ_TWEAK(name) ROZ_NAME_MARKER name

namespace roz {

// Takes the marker off. The length of what is left, or 0, and nothing written, when there is
// nothing left or the name with its marker does not fit.
u32 StripNameMarker(char* out, const char* name, u32 capacity);

// Tuning values that a tool publishes in shared memory while the library runs. Each getter looks
// anew and answers `value` unless the name is published.
class TweakMemory : public RootObject {
 public:
  TweakMemory() = default;
  ~TweakMemory() override;
  TweakMemory(const TweakMemory&) = delete;
  TweakMemory& operator=(const TweakMemory&) = delete;

  Result Open(const DriverSettings& settings);  // nothing to do unless the settings ask for it
  void Close();

  u32 GetUInt(const char* name, u32 value) const;
  i32 GetInt(const char* name, i32 value) const;
  bool GetBool(const char* name, bool value) const;
  f32 GetFloat(const char* name, f32 value) const;

 private:
  struct Record {
    char name[60];  // an empty one ends the list
    f32 value;
  };
  static constexpr u32 kRecordCount = 1024;

  bool Find(const char* name, f32* value) const;

  Record* records_ = nullptr;  // null: closed
  void* mutex_ = nullptr;      // shared with the tool
};

}  // namespace roz
