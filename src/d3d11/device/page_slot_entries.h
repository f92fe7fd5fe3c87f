#pragma once

#include "core/forward.h"
#include "platform/host/d3d11_ddi.h"

namespace roz {

struct PageSlotQuery {
  u32 size;
  GpuPageSlot* slot;
  u32* answer;
  u32 answerBytes;
  u32 words16[8];
};
static_assert(sizeof(PageSlotQuery) == 48);

HResult QueryUnsupported(void* a, void* b, HostWords<40>* result);
void ReleasePageSlot(VideoDevice*, GpuPageSlot*);
void AcquirePageSlot(VideoDevice*, GpuPageSlot*);
void DetachPageSlot(VideoDevice*, GpuPageSlot*);
// Whether the GPU has written the slot's word yet.
HResult QueryPageSlot(VideoDevice*, const PageSlotQuery*, HostWords<36>* result);

}  // namespace roz
