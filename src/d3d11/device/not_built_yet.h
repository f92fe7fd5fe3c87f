#pragma once

#include "core/first_form.h"
#include "d3d11/device/function_table.h"

namespace roz {

// Stands at the places of entries that are still to come.
inline HResult NotBuiltYet() {
  ROZ_FIRST_FORM();
  return HResult(0x80004001);
}

}  // namespace roz
