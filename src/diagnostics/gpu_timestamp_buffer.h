#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Ring of times that the GPU writes.
class GpuTimestampBuffer : public RootObject {
 public:
  struct Slot {
    u64 begin, end;
  };
  volatile Slot* slots = nullptr;
  u32 writeIndex = 0, wrapCount = 0, capacity = 8192;
  Result Create(VideoDevice*);
  void Release(VideoDevice*);
  void WaitForValue(u32 index) const;
  bool IsRetired(u32 wrap, u32 index) const;
  bool IsFinished(u32 wrap, u32 index) const;  // IsFinished: written or retired
};

f64 GpuTicksToSeconds(VideoDevice*, u64 ticks);

}  // namespace roz
