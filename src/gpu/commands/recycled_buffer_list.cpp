#include "gpu/commands/recycled_buffer_list.h"

#include <algorithm>
#include <cstring>

#include "core/first_form.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {

Result RecycledBufferList::Acquire(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void RecycledBufferList::ReleaseAll(VideoDevice*) { ROZ_FIRST_FORM(); }

void StoreIndexedEntries(SurfaceBase* mapped, const IndexedEntry* entries, u32 count,
                         u32 byteOffset) {
  if (entries == nullptr || mapped->cpuAddress == nullptr) return;
  for (u32 i = 0; i < count; ++i) {
    constexpr size_t kBytes = sizeof(entries[i].u);
    std::memcpy(mapped->cpuAddress + byteOffset + kBytes * entries[i].index, entries[i].u, kBytes);
  }
}

u32 MaxEntryIndexPlusOne(const IndexedEntry* entries, u32 count) {
  if (entries == nullptr) return 0;
  u32 end = 0;
  for (u32 i = 0; i < count; ++i) end = std::max(end, entries[i].index + 1);
  return end;
}

}  // namespace roz
