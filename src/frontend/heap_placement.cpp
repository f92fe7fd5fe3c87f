#include "frontend/heap_placement.h"

#include <algorithm>

#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "gpu/family/gpu.h"

namespace roz {

namespace {

// By heap type.
constexpr HeapChoices kChoices[] = {
    {4, {2, 3, 1, 0}}, {1, {2}},       {1, {0}}, {2, {1, 0}},    {2, {2, 0}},
    {2, {0, 2}},       {3, {1, 0, 2}}, {1, {3}}, {3, {3, 2, 0}},
};
constexpr u32 kOtherTypes = 5;

u32 MapHeapType(VideoDevice* device, u32 heapType) {
  const bool isMapped = device->GetSettingValue(kSetting_OverrideMemoryHeapType) != 0 &&
                        !device->shell->gpu->hasLocalMemory;
  return isMapped && heapType >= 1 && heapType <= 8 ? 4 : heapType;
}

}  // namespace

const HeapChoices& GetHeapChoices(VideoDevice* device, u32 heapType, bool isFixed) {
  if (!isFixed) heapType = MapHeapType(device, heapType);
  return kChoices[heapType < std::size(kChoices) ? heapType : kOtherTypes];
}

void ApplyHeapPreferences(VideoDevice* device, u32 heapType, bool isFixed,
                          HostAllocationBlock* block) {
  const HeapChoices& choices = GetHeapChoices(device, heapType, isFixed);
  block->heapCount = choices.count;
  std::copy_n(choices.heaps, choices.count, block->heaps);
}

}  // namespace roz
