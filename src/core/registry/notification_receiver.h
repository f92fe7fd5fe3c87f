#pragma once

#include "core/forward.h"
#include "core/registry/device_notification.h"
#include "core/root_object.h"

namespace roz {

inline constexpr u32 kNoSlot = 0xFFFFFFFF;

// Whatever can be filed in the service registry. Knows its place there, one for each kind.
class NotificationReceiver : public RootObject {
 public:
  NotificationReceiver();

  u32 GetSlot(NotificationKind kind) const;  // kNoSlot: not filed
  void SetSlot(u32 index, NotificationKind kind);
  virtual void HandleNotification(DeviceNotification& notification) {}  // under the registry mutex

 private:
  u32 slots_[kNotifyKindCount];
};

}  // namespace roz
