/*
 * Plays the tuning tool for a device: named values are written to shared memory, where the
 * device's TweakMemory finds them. The constructor clears the memory before it opens the reader,
 * since another user may have left values there. The destructor goes the other way, so that the
 * reader is gone before the memory is unmapped.
 */
#pragma once

#include <cstring>
#include <memory>

#include "core/device/device_shell.h"
#include "core/settings/driver_settings.h"
#include "core/settings/tweak_memory.h"
#include "standin/machine.h"

namespace roz {

// Tuning values for a device, as a tool publishes them. Names come without their marker.
class PublishedTweaks {
 public:
  explicit PublishedTweaks(DeviceShell& shell) : shell_(shell) {
    bool existed = false;
    records_ = static_cast<Record*>(os::MapSharedMemory(kName, kBytes, &existed));
    Clear();
    DriverSettings settings;
    settings.values[kSetting_TPActive] = 1;
    shell.tweaks = std::make_unique<TweakMemory>();
    shell.tweaks->Open(settings);
  }
  ~PublishedTweaks() {
    Clear();
    shell_.tweaks.reset();
    os::UnmapSharedMemory(records_, kBytes);
  }
  PublishedTweaks(const PublishedTweaks&) = delete;

  void Publish(const char* name, f32 value) {
    Record& record = records_[count_++];
    // One byte less than the field, which Clear has zeroed, so even a cut name ends in 0.
    std::strncpy(record.name, name, sizeof(record.name) - 1);
    record.value = value;
  }
  void Clear() {
    std::memset(records_, 0, kBytes);
    count_ = 0;
  }

 private:
  // Both sides read this layout of 64 bytes a record.
  struct Record {
    char name[60];
    f32 value;
  };
  static constexpr const char* kName = "TweakingParameterDataName";
  static constexpr u32 kBytes = 1024 * sizeof(Record);

  DeviceShell& shell_;
  Record* records_ = nullptr;
  u32 count_ = 0;
};

}  // namespace roz
