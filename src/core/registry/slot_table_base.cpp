#include "core/registry/slot_table_base.h"

#include <algorithm>
#include <iterator>

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"

namespace roz {

SlotTableBase::SlotTableBase() { std::fill(std::begin(slots_), std::end(slots_), kNoSlot); }

u32 SlotTableBase::GetSlot(RegistryKind kind) const {
  if (kind < kRegistryKindCount) return slots_[kind];
  ROZ_LOG(kLogDeviceShell);
  return kNoSlot;
}

void SlotTableBase::SetSlot(u32 index, RegistryKind kind) {
  if (kind < kRegistryKindCount) {
    slots_[kind] = index;
  } else {
    ROZ_LOG(kLogDeviceShell);
  }
}

}  // namespace roz
