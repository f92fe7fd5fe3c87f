#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// A ring of times that the GPU writes before and after each piece of work. A use of a slot is told
// by (wrap, index), the values of wrapCount and writeIndex at that time.
class GpuTimestampBuffer : public RootObject {
 public:
  struct Slot {
    u64 begin, end;  // GPU clock
  };

  ~GpuTimestampBuffer() override;

  volatile Slot* slots = nullptr;
  u32 writeIndex = 0, wrapCount = 0, capacity = 8192;

  Result Create(VideoDevice* device);
  void Release(VideoDevice* device);

  // Around the commands of a piece of work; the second one goes on to the next slot.
  void WriteBegin(VideoDevice* device);
  void WriteEnd(VideoDevice* device);

  // The commands must be on their way to the GPU. Gives up when the GPU is lost.
  void WaitForValue(u32 index) const;
  bool IsRetired(u32 wrap, u32 index) const;   // the slot belongs to another use, or to none yet
  bool IsFinished(u32 wrap, u32 index) const;  // written or retired

 private:
  void WriteClock(VideoDevice* device, u32 index, volatile u64& value);
  bool IsWritten(u32 index) const;

  VideoResource* resource_ = nullptr;  // locked as long as it exists
};

f64 GpuTicksToSeconds(VideoDevice* device, u64 ticks);

}  // namespace roz
