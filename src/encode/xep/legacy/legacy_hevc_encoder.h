#pragma once

#include "encode/xep/legacy/legacy_hevc_task.h"

namespace roz {

// Submits tasks in their order, each as soon as the buffers that the firmware writes have room for
// it, and hands out their output in the same order.
class LegacyHevcEncoder {
 public:
  explicit LegacyHevcEncoder(LegacyHevcChannel& channel) : channel_(channel) {}

  Result AllocateBuffer(VideoDevice* device, u32 codedWidth, u32 codedHeight,
                        u32 recordsPerPicture);

  // The task is the encoder's unless this fails. It goes back to the pool when its output is out.
  Result Process(VideoDevice* device, LegacyHevcTask* task, LegacyHevcTaskPool& home);

  // The next piece of output. kResultBusy: there is none yet.
  Result QueryOutput(VideoDevice* device, LegacyHevcOutputPiece& piece);

  void WaitIdle(VideoDevice* device);  // all output is lost
  void Release(VideoDevice* device);

 private:
  [[maybe_unused]] LegacyHevcChannel& channel_;
};

}  // namespace roz
