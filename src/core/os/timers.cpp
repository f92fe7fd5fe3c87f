#include "core/os/timers.h"

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"

namespace roz {

os::Timer* CreateTimer(os::TimerCallback callback, void* context, u32 dueMs, bool oneShot) {
  os::Timer* timer = nullptr;
  if (callback != nullptr) timer = os::CreateTimer(callback, context, dueMs, oneShot ? 0 : dueMs);
  if (timer == nullptr) ROZ_LOG(kLogOs);
  return timer;
}

bool ChangeTimer(os::Timer* timer, u32 dueMs) {
  if (timer != nullptr) return os::ChangeTimer(timer, dueMs, 0);
  ROZ_LOG(kLogOs);
  return false;
}

}  // namespace roz
