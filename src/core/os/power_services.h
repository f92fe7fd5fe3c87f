#pragma once

#include "core/forward.h"
#include "core/os/os_mutex.h"
#include "core/root_object.h"

namespace roz {

// How the machine is powered. Devices get it in this form; -1: not known yet.
struct PowerStateRecord {
  i32 onAcPower = -1;
  i32 batteryPercent = -1;
  i32 unused[2] = {-1, -1};
  i32 videoPlaybackMode = -1;  // 1 power saving, 2 balanced, 3 quality
  i32 unused5 = -1;
  i32 schemeMode = -1;  // 1 power saver, 2 balanced, 3 high performance
  u32 enabledMask = 0;
};

// Follows the power settings of the system and tells the devices of every change.
class PowerServices : public RootObject {
 public:
  PowerStateRecord state;  // the system's thread writes it

  Result Register(const DriverSettings& settings);
  void Unregister();
  void Broadcast(VideoDevice* deviceOrNull);  // null: to every device

  u32 GetAcLineStatus() const;    // 0 battery, 1 mains, 255 unknown
  u32 GetBatteryPercent() const;  // 255: unknown

 private:
  static void OnSettingChanged(void* context, u32 type, const Guid& setting, const void* data,
                               u32 bytes);
  void ReadSettings();

  OsMutex stateMutex_;
  void* registrations_[8] = {};
};

}  // namespace roz
