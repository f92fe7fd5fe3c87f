#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

class BlobSlots {
 public:
  ~BlobSlots();
  Result Store(u32 slot, const void* data);
  void* Get(u32 slot) const;
};  // null before a store

// What the slots hold; their sizes are 20, 1, 1, 12, 1, 28, 1, 1, 8, 2 bytes.
struct FrameRecord {
  u8 valid = 0, pad[3] = {};
  u32 frameCount = 0, baseWord = 0;
  u8 allStreams = 0, legacyDetail = 0, pad14[2] = {};
  u32* registration = nullptr;
};  // slot 0

struct ComposeRecord {
  u8 valid = 0, pad[3] = {};
  u32 streamKind = 0, zero = 0;
};  // slot 3

struct ReadbackSlotRecord {
  u32 copied, sizeMode, width, height, lockFlag;
  union {
    u32 index;
    VideoResource* surface;
  };
  u32 setId;  // of the copies that targets share
};            // slot 5; without a set it owns its surface

struct ShadowLockRecord {
  u8 reported = 0, marked = 0, kept[2] = {};
  u32 flags = 0;
};  // slot 8; slot 9 holds two flags

static_assert(sizeof(FrameRecord) == 20 && sizeof(ComposeRecord) == 12 &&
              sizeof(ReadbackSlotRecord) == 28 && sizeof(ShadowLockRecord) == 8);

}  // namespace roz
