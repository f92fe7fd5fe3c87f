#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Filled by its owner.
struct GpuPageSlotPool {
  u32 freeSlots[1024] = {}, freeCount = 0, usedSlots[1024] = {}, usedCount = 0;
  VideoResource* page = nullptr;
};

// Words of one page that the GPU can write.
struct GpuPageSlot {
  bool acquired = false;  // in use
  bool detached = false;  // handed to the host, which asks for its word
  VideoResource* page = nullptr;
  u32 value = 0;
  Result Acquire(VideoDevice*);
};

// Which of the two kinds of GPU memory pools the GUID means: 1 or 2, or 0 for any other GUID.
u32 ClassifyGuid(const Guid&);

}  // namespace roz
