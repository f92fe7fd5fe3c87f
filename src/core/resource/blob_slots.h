#pragma once

#include <atomic>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// What a slot is for. Each holds one record of a fixed size: its struct below, or flags of a byte.
enum BlobSlot : u32 {
  kBlobFrame = 0,       // FrameRecord
  kBlobOverlay = 2,     // registered with the overlay
  kBlobReadback = 5,    // ReadbackSlotRecord
  kBlobHostCopy = 6,    // the host copies it
  kBlobShadowLock = 8,  // ShadowLockRecord
  kBlobDecode = 9,      // two flags
  kBlobSlotCount = 10
};

// Small records that other parts of the library attach to a resource.
class BlobSlots {
 public:
  // Copies the whole record of the slot from `data`; 0 for no data or no such slot.
  Result Store(u32 slot, const void* data);

  // Null before a store; that much any thread may ask.
  void* Get(u32 slot);
  const void* Get(u32 slot) const;

 private:
  static constexpr u32 kLargestRecord = 28;

  alignas(4) u8 records_[kBlobSlotCount][kLargestRecord] = {};
  std::atomic<bool> isStored_[kBlobSlotCount] = {};
};

// The target of a Blt, for a next one that reads it.
struct FrameRecord {
  u8 valid = 0, legacyDetail = 0, pad[2] = {};
  u32 frameCount = 0;
  u32* registration = nullptr;
};

// Where the CPU reads a decode target: in a set of copies that several share, or in a surface that
// the record owns.
struct ReadbackSlotRecord {
  u32 copied, sizeMode, width, height, lockFlag;
  union {
    u32 index;
    VideoResource* surface;
  };
  u32 setId;  // 0: none
};

// `flags` are those of the open locks: read-only if all are. The rest is not the lock's.
struct ShadowLockRecord {
  u8 reported = 0, marked = 0, kept[2] = {};
  u32 flags = 0;
};

static_assert(sizeof(FrameRecord) == 12 && sizeof(ReadbackSlotRecord) == 28 &&
              sizeof(ShadowLockRecord) == 8);

}  // namespace roz
