#pragma once

#include "core/forward.h"
#include "platform/host/d3d9_ddi.h"

namespace roz {

// Numbers of heaps, best first.
struct HeapChoices {
  u32 count, heaps[4];
};
const HeapChoices& GetHeapChoices(VideoDevice* device, u32 heapType, bool isFixed);

// Tells the host, best first, in which of its heaps an allocation of the heap type may lie. A
// family may prefer another type, unless the caller has fixed it.
void ApplyHeapPreferences(VideoDevice* device, u32 heapType, bool isFixed,
                          HostAllocationBlock* block);

}  // namespace roz
