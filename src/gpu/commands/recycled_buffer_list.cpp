#include "gpu/commands/recycled_buffer_list.h"

#include "core/first_form.h"
#include "core/root_object.h"

namespace roz {

Result RecycledBufferList::Acquire(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void RecycledBufferList::ReleaseAll(VideoDevice*) { ROZ_FIRST_FORM(); }

void StoreIndexedEntries(SurfaceBase* mapped, const IndexedEntry* entries, u32 count,
                         u32 byteOffset) {
  ROZ_FIRST_FORM();
}

u32 MaxEntryIndexPlusOne(const IndexedEntry* entries, u32 count) {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
