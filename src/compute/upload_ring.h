#pragma once

#include <span>

#include "compute/event.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Memory through which launches hand constants to the GPU. It stays mapped; a launch takes the next
// slots in turn, and waits only if the GPU still reads what lies there from one lap ago.
class KnvUploadRing {
 public:
  static constexpr u32 kSlotBytes = 256, kSlotCount = 2048;
  static constexpr u32 CountSlots(u32 bytes) {
    return bytes / kSlotBytes + (bytes % kSlotBytes != 0);
  }

  Result Create(VideoDevice* device);
  void Release(VideoDevice* device);

  // Room for everything that one launch writes. Comes before its commands are begun, because it may
  // have to hand over older ones.
  Result Reserve(VideoDevice* device, u32 slots);
  u32 Write(std::span<const u8> bytes);  // into the next of these slots; the offset in the surface
  void NoteSubmitted(KnvGpuWork reader);

  SurfaceBase* GetSurface() const;

 private:
  Result Map(VideoDevice* device);
  Result Restart(VideoDevice* device);
  void AwaitReader(VideoDevice* device, u32 slot);

  VideoResource* resource_ = nullptr;
  u8* memory_ = nullptr;
  u32 first_ = 0, next_ = 0;  // slots of the current launch

  // What reads the slots from this one on, at the first slot of each launch.
  struct Reader {
    bool isKnown = false;
    KnvGpuWork work;
  };
  Reader readers_[kSlotCount];
};

}  // namespace roz
