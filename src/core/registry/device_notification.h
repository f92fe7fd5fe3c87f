#pragma once

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

struct PowerStateRecord;

// What a notification is about, and under what its receivers are filed.
enum NotificationKind : u32 {
  // Guarded operations of a device: ScopedDeviceGuard.
  kNotifyBlt = 0,
  kNotifyDecodeEndFrame = 1,
  kNotifyDecodeCreate = 3,

  kNotifyDevice = 4,  // takes or gives back the device's mutex 4

  // Values that a device takes or answers.
  kNotifySetDecodeToss = 16,
  kNotifySetKexValue = 17,
  kNotifySetBltToss = 18,
  kNotifyGetDecodeToss = 19,
  kNotifyGetDecodeToss2 = 20,
  kNotifyForward = 21,
  kNotifySetFirmwareLog = 22,
  kNotifyGetFirmwareLog = 23,
  kNotifyUnused28 = 28,

  kNotifyUnderlayState = 30,
  kNotifyUnderlayReset = 31,
  kNotifyPower = 32,
  kNotifyKindCount = 33
};

struct DeviceNotification {
  NotificationKind kind = kNotifyBlt;
  VideoDevice* target = nullptr;  // null: every device
  bool busy = false;              // a guarded operation begins, or has ended
  u32 value = 0;
  PowerStateRecord* power = nullptr;  // with kNotifyPower
};

}  // namespace roz
