#pragma once

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

// What a notification is about, and under what its receivers are filed.
enum NotificationKind : u32 {
  // Guarded operations of a device: ScopedDeviceGuard.
  kRegistryBlt = 0,
  kRegistryDecodeEndFrame = 1,
  kRegistryDecodeCreate = 3,

  kRegistryDevice = 4,  // takes or gives back the device's mutex 4

  // Values that a device takes or answers.
  kRegistrySetDecodeToss = 16,
  kRegistrySetKexValue = 17,
  kRegistrySetBltToss = 18,
  kRegistryGetDecodeToss = 19,
  kRegistryGetDecodeToss2 = 20,
  kRegistryForward = 21,
  kRegistrySetFirmwareLog = 22,
  kRegistryGetFirmwareLog = 23,
  kRegistryUnused28 = 28,

  kRegistryUnderlayState = 30,
  kRegistryUnderlayReset = 31,
  kRegistryPower = 32,
  kRegistryKindCount = 33
};

struct DeviceNotification {
  NotificationKind kind = kRegistryBlt;
  VideoDevice* target = nullptr;  // null: every device
  bool busy = false;              // a guarded operation begins, or has ended
  u32 value = 0;
  PowerStateRecord* power = nullptr;  // with kRegistryPower
};

}  // namespace roz
