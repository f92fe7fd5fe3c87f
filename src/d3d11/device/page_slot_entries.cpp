#include "d3d11/device/page_slot_entries.h"

#include <algorithm>

#include "capability/support/gpu_page_slot.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "d3d11/device/versioned_block.h"
#include "gpu/byte_buffer.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/host/hresults.h"

namespace roz {
namespace {

constexpr u32 kUntouchedWord = 1;

void RemoveFromUsed(GpuPageSlotPool& pool, u32 index) {
  u32* const end = pool.usedSlots + pool.usedCount;
  u32* const found = std::find(pool.usedSlots, end, index);
  if (found == end) return;
  *found = end[-1];
  --pool.usedCount;
}

}  // namespace

HResult QueryUnsupported(void* a, void* b, HostWords<40>* result) {
  if (a != nullptr && b != nullptr && result != nullptr) {
    VersionedOutput<HostWords<40>> out(result);
    *out = {};
  }
  return kHrFail;
}

void ReleasePageSlot(VideoDevice* device, GpuPageSlot* slot) {
  if (device != nullptr && slot != nullptr && slot->page != nullptr) {
    GpuPageSlotPool& pool = *device->gpuPageSlots;
    if (slot->acquired) RemoveFromUsed(pool, slot->value);
    if (pool.freeCount < std::size(pool.freeSlots)) {
      pool.freeSlots[pool.freeCount++] = slot->value;
    } else {
      ROZ_LOG(kLogPageSlots);
    }
  }
  delete slot;
}

void AcquirePageSlot(VideoDevice* device, GpuPageSlot* slot) {
  if (device == nullptr || slot == nullptr || slot->Acquire(device) != kResultOk) {
    ROZ_LOG(kLogPageSlots);
  }
}

void DetachPageSlot(VideoDevice* device, GpuPageSlot* slot) {
  if (device == nullptr || slot == nullptr || !slot->acquired) {
    ROZ_LOG(kLogPageSlots);
    return;
  }
  RemoveFromUsed(*device->gpuPageSlots, slot->value);
  slot->acquired = false;
  slot->detached = true;
}

HResult QueryPageSlot(VideoDevice* device, const PageSlotQuery* query, HostWords<36>* result) {
  if (device == nullptr || query == nullptr || result == nullptr) return kHrFail;
  const VersionedInput<PageSlotQuery> in(query);
  if (in->slot == nullptr || !in->slot->detached || in->answer == nullptr) {
    ROZ_LOG(kLogPageSlots);
    return kHrFail;
  }
  if (in->answerBytes != sizeof(u32)) ROZ_LOG(kLogPageSlots);

  VideoResource* const page = in->slot->page;
  const Result locked = page->Lock(device, kLockNoWait | kLockReadOnly);
  if (locked == kResultBusy) {
    *in->answer = 0;
    return kHrOk;
  }
  if (locked != kResultOk) {
    ROZ_LOG(kLogPageSlots);
    return kHrFail;
  }
  const auto* const words = reinterpret_cast<const u32*>(GetBufferSurface(page)->cpuAddress);
  *in->answer = words[in->slot->value] != kUntouchedWord;
  page->Unlock(device);
  return kHrOk;
}

}  // namespace roz
