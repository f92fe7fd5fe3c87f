#pragma once

#include <vector>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Four words for a register of a program.
struct IndexedEntry {
  u32 index;
  union {
    f32 f[4];
    u32 u[4];
  };
};

// GPU buffers that the CPU fills with constants, used in turn: the least recently taken one comes
// next, unless the GPU still reads it. CommandBatch hands out their bytes and unmaps them.
class RecycledBufferList : public RootObject {
 public:
  ~RecycledBufferList() override;

  // A mapped buffer with room for more, its first 256 bytes zero when it is a fresh one.
  Result Acquire(VideoDevice*);
  void ReleaseAll(VideoDevice*);

  VideoResource* current = nullptr;  // mapped, or null
  u32 usedBytes = 0;
  u32 threshold = 0;  // words that the open batch needs
  u32 sizeWord = 36;  // a buffer has 512 bytes for each
  u32 alignment = 256;
  bool keepMapped = false, flushNeeded = false;

 private:
  Result TakeBuffer(VideoDevice*);
  Result AddBuffer(VideoDevice*);

  std::vector<VideoResource*> buffers_;  // the most recently taken one last
};

void StoreIndexedEntries(SurfaceBase* mapped, const IndexedEntry* entries, u32 count,
                         u32 byteOffset);

u32 MaxEntryIndexPlusOne(const IndexedEntry* entries, u32 count);

}  // namespace roz
