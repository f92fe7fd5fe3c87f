#include "core/device/kind_id_table.h"

#include "core/device/engine_kind.h"
#include "core/first_form.h"

namespace roz {

KindIdTable::KindIdTable(VideoDevice*) { ROZ_FIRST_FORM(); }

bool KindIdTable::IsKindSupported(EngineKind) const {
  ROZ_FIRST_FORM();
  return {};
}

u32 KindIdTable::FindFree(EngineKind) {
  ROZ_FIRST_FORM();
  return {};
}

void KindIdTable::SetState(u32 id, bool inUse, EngineKind) { ROZ_FIRST_FORM(); }

}  // namespace roz
