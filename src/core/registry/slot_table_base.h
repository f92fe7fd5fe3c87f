#pragma once

#include "core/forward.h"
#include "core/registry/device_notification.h"
#include "core/root_object.h"

namespace roz {

// Whatever can be filed.
class SlotTableBase : public RootObject {
 public:
  u32 GetSlot(RegistryKind) const;
  void SetSlot(u32 index, RegistryKind);
  virtual void HandleNotification(DeviceNotification&) {}  // under the registry mutex
};

}  // namespace roz
