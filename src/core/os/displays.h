#pragma once

#include "platform/types.h"

namespace roz {

bool GetTotalDesktopPixels(u64* total);

u32 QueryMonitorForWindow(const void* window);  // its source id

}  // namespace roz
