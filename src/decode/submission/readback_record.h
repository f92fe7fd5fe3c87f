#pragma once

#include "core/resource/blob_slots.h"
#include "core/resource/video_resource.h"

namespace roz {

// Values of "ADT_Mode": where the copies of decode targets live.
enum ReadbackMode : u32 { kReadbackShared = 0, kReadbackUntilUnlock = 1, kReadbackKept = 2 };

// Null: no picture was decoded into the target for the processor to read.
inline const ReadbackSlotRecord* GetReadbackRecord(const VideoResource* target) {
  return static_cast<const ReadbackSlotRecord*>(target->blobs.Get(kBlobReadback));
}

inline Result StoreReadbackRecord(VideoResource* target, const ReadbackSlotRecord& record) {
  return target->blobs.Store(kBlobReadback, &record);
}

}  // namespace roz
