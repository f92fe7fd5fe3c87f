#include "core/os/displays.h"

#include "core/first_form.h"

namespace roz {

bool GetTotalDesktopPixels(u64* total) {
  ROZ_FIRST_FORM();
  return {};
}

u32 QueryMonitorForWindow(const void* window) {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
