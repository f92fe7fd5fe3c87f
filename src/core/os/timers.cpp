#include "core/os/timers.h"

#include "core/first_form.h"

namespace roz {

os::Timer* CreateTimer(os::TimerCallback, void* context, u32 dueMs, bool oneShot) {
  ROZ_FIRST_FORM();
  return {};
}

bool ChangeTimer(os::Timer*, u32 dueMs) {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
