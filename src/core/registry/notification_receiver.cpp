#include "core/registry/notification_receiver.h"

#include <algorithm>
#include <iterator>

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"

namespace roz {

NotificationReceiver::NotificationReceiver() {
  std::fill(std::begin(slots_), std::end(slots_), kNoSlot);
}

u32 NotificationReceiver::GetSlot(NotificationKind kind) const {
  if (kind < kNotifyKindCount) return slots_[kind];
  ROZ_LOG(kLogDeviceShell);
  return kNoSlot;
}

void NotificationReceiver::SetSlot(u32 index, NotificationKind kind) {
  if (kind < kNotifyKindCount) {
    slots_[kind] = index;
  } else {
    ROZ_LOG(kLogDeviceShell);
  }
}

}  // namespace roz
