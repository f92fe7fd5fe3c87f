#pragma once

#include "platform/types.h"

namespace roz {

// Sums the pixels of all displays; false when there is none.
bool GetTotalDesktopPixels(u64* total);

// The video source, as the kernel numbers them, that shows the display nearest to the window;
// `unknown` when that can't be told.
u32 QueryMonitorForWindow(const void* window, u32 unknown);

}  // namespace roz
