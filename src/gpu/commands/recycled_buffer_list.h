#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

struct IndexedEntry {
  u32 index;
  union {
    f32 f[4];
    u32 u[4];
  };
};

// Buffers for constants.
class RecycledBufferList : public RootObject {
 public:
  VideoResource* current = nullptr;
  u32 usedBytes = 0, threshold = 0, sizeWord = 36, alignment = 256;
  bool keepMapped = false, flushNeeded = false;  // current: mapped, or null
  Result Acquire(VideoDevice*);
  void ReleaseAll(VideoDevice*);
};

void StoreIndexedEntries(SurfaceBase* mapped, const IndexedEntry* entries, u32 count,
                         u32 byteOffset);

u32 MaxEntryIndexPlusOne(const IndexedEntry* entries, u32 count);

}  // namespace roz
