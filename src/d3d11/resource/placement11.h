#pragma once

#include "core/forward.h"
#include "platform/host/d3d11_ddi.h"

namespace roz {

// Tells the host, best first, in which of its segments a resource of the heap type may lie.
// Protected content stays out of memory that the family can't protect.
HostPlacement11 ChoosePlacement(VideoDevice* device, u32 heapType, bool isFixed, bool isProtected);

}  // namespace roz
