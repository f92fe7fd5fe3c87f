#include "capability/manager/mode_set.h"

#include "core/first_form.h"

namespace roz {

void ModeSet::MarkAllValid() { ROZ_FIRST_FORM(); }

void ModeSet::MergeValid(const ModeSet&) { ROZ_FIRST_FORM(); }

}  // namespace roz
