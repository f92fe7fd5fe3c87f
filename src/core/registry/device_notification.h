#pragma once

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

enum RegistryKind : u32 {
  kRegistryBlt = 0,
  kRegistryDecodeEndFrame = 1,
  kRegistryDecodeCreate = 3,  // guarded operations
  kRegistryDevice = 4,        // takes or gives back the device's mutex 4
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
  RegistryKind kind = kRegistryBlt;
  VideoDevice* target = nullptr /*every device*/;
  bool busy = false;
  u32 value = 0;
  PowerStateRecord* power = nullptr;
};

}  // namespace roz
