#pragma once

#include "platform/os.h"

namespace roz {

// Timers of the system, whose callbacks run one after the other on its timer thread: they must not
// wait for anything slow. os::DeleteTimer ends them.

// Runs the callback after dueMs milliseconds, and, unless oneShot, again and again after as many.
os::Timer* CreateTimer(os::TimerCallback callback, void* context, u32 dueMs, bool oneShot);

// Runs it once more, dueMs milliseconds from now, and no longer periodically.
bool ChangeTimer(os::Timer* timer, u32 dueMs);

}  // namespace roz
