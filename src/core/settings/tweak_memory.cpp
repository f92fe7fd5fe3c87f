#include "core/settings/tweak_memory.h"

#include <cstring>

#include "core/float_rect.h"
#include "core/settings/driver_settings.h"
#include "platform/os.h"

namespace roz {

u32 StripNameMarker(char* out, const char* name, u32 capacity) {
  constexpr size_t kMarkerLength = sizeof(ROZ_NAME_MARKER) - 1;
  static_assert(kMarkerLength == 12);
  const size_t length = std::strlen(name);
  if (length <= kMarkerLength || length >= capacity) return 0;
  std::memcpy(out, name + kMarkerLength, length - kMarkerLength + 1);
  return u32(length - kMarkerLength);
}

TweakMemory::~TweakMemory() { Close(); }

Result TweakMemory::Open(const DriverSettings& settings) {
  static_assert(sizeof(Record) == 64);
  if (settings.GetValue(kSetting_TPActive) != 1) return kResultOk;
  Close();

  bool existed = false;  // new memory is an empty list
  void* const memory =
      os::MapSharedMemory("TweakingParameterDataName", kRecordCount * sizeof(Record), &existed);
  if (memory == nullptr) return kResultOk;
  records_ = static_cast<Record*>(memory);
  mutex_ = os::OpenNamedMutex("TweakingParameterMutexName");
  if (mutex_ != nullptr) return kResultOk;
  Close();
  return kResultFailed;
}

void TweakMemory::Close() {
  if (records_ != nullptr) os::UnmapSharedMemory(records_, kRecordCount * sizeof(Record));
  if (mutex_ != nullptr) os::CloseNamedMutex(mutex_);
  records_ = nullptr;
  mutex_ = nullptr;
}

bool TweakMemory::Find(const char* name, f32* value) const {
  char plainName[128];
  if (records_ == nullptr || name == nullptr) return false;
  if (StripNameMarker(plainName, name, sizeof(plainName)) == 0) return false;

  os::WaitNamedMutex(mutex_);
  bool isFound = false;
  for (u32 i = 0; i < kRecordCount && records_[i].name[0] != 0 && !isFound; ++i) {
    isFound = std::strncmp(records_[i].name, plainName, sizeof(Record::name)) == 0;
    if (isFound) *value = records_[i].value;
  }
  os::ReleaseNamedMutex(mutex_);
  return isFound;
}

u32 TweakMemory::GetUInt(const char* name, u32 value) const {
  f32 published = 0;
  return Find(name, &published) ? TruncateTo<u32>(published) : value;
}

i32 TweakMemory::GetInt(const char* name, i32 value) const {
  f32 published = 0;
  return Find(name, &published) ? TruncateTo<i32>(published) : value;
}

bool TweakMemory::GetBool(const char* name, bool value) const {
  f32 published = 0;
  return Find(name, &published) ? published > 0 : value;
}

f32 TweakMemory::GetFloat(const char* name, f32 value) const {
  f32 published = 0;
  return Find(name, &published) ? published : value;
}

}  // namespace roz
