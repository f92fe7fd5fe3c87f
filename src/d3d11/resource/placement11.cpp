#include "d3d11/resource/placement11.h"

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "frontend/heap_placement.h"
#include "gpu/family/gpu_family_caps.h"

namespace roz {

HostPlacement11 ChoosePlacement(VideoDevice* device, u32 heapType, bool isFixed, bool isProtected) {
  constexpr u32 kLocal = 1, kAgp = 3, kSecondAgp = 4;  // segments are heaps counted from 1
  const GpuFamilyCaps& caps = *device->shell->familyCaps;
  const HeapChoices& choices = GetHeapChoices(device, heapType, isFixed || isProtected);
  HostPlacement11 placement;
  for (u32 i = 0; i < choices.count; ++i) {
    const u32 segment = choices.heaps[i] + 1;
    const bool isExposed = (segment == kAgp && !caps.protectsAgpMemory) ||
                           (segment == kSecondAgp && !caps.protectsSecondAgpMemory);
    if (!isProtected || !isExposed) placement.segments[placement.count++] = segment;
  }
  if (placement.count == 0) placement.segments[placement.count++] = kLocal;
  return placement;
}

}  // namespace roz
