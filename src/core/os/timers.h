#pragma once

#include "platform/os.h"

namespace roz {

os::Timer* CreateTimer(os::TimerCallback, void* context, u32 dueMs, bool oneShot);

bool ChangeTimer(os::Timer*, u32 dueMs);  // once more

}  // namespace roz
