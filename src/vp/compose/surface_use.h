#pragma once

#include <vector>

#include "core/device/device_context.h"
#include "core/device/engine_kind.h"
#include "core/device/video_device.h"
#include "gpu/commands/command_writer.h"

namespace roz {

// The GPU draws a target from surfaces of somebody else, who may touch them all again only
// afterwards: what uses them is handed over at the end.
class SurfaceUse {
 public:
  // `list` is only memory that the caller keeps from frame to frame.
  SurfaceUse(VideoDevice* device, VideoResource* target, std::vector<VideoResource*>* list)
      : device_(device),
        writer_(*device->GetWriter(kEngineMain)),
        target_(target),
        surfaces_(*list) {
    surfaces_.clear();
    writer_.context->WaitToWrite(target);
  }
  ~SurfaceUse() {
    writer_.FinishFrame(device_);
    for (VideoResource* const surface : surfaces_) writer_.context->NoteRead(surface);
    writer_.context->NoteWritten(target_);
  }
  SurfaceUse(const SurfaceUse&) = delete;
  SurfaceUse& operator=(const SurfaceUse&) = delete;

  void Begin(VideoResource* surface) {
    if (surface == nullptr) return;
    writer_.context->WaitToRead(surface);
    surfaces_.push_back(surface);
  }

 private:
  VideoDevice* const device_;
  CommandWriter& writer_;
  VideoResource* const target_;
  std::vector<VideoResource*>& surfaces_;
};

}  // namespace roz
