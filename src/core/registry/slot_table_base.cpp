#include "core/registry/slot_table_base.h"

#include "core/first_form.h"
#include "core/registry/device_notification.h"

namespace roz {

u32 SlotTableBase::GetSlot(RegistryKind) const {
  ROZ_FIRST_FORM();
  return {};
}

void SlotTableBase::SetSlot(u32 index, RegistryKind) { ROZ_FIRST_FORM(); }

}  // namespace roz
