#pragma once

#include <vector>

#include "core/device/device_context.h"
#include "core/device/engine_kind.h"
#include "core/device/video_device.h"
#include "gpu/commands/command_writer.h"

namespace roz {

// The GPU reads surfaces of somebody else, who may touch them again only afterwards.
class SurfaceUse {
 public:
  // `list` is only memory that the caller keeps from frame to frame.
  SurfaceUse(VideoDevice* device, std::vector<VideoResource*>* list)
      : context_(*device->GetWriter(kEngineMain)->context), surfaces_(*list) {
    surfaces_.clear();
  }
  ~SurfaceUse() {
    for (VideoResource* const surface : surfaces_) context_.SignalSecondFence(surface);
  }
  SurfaceUse(const SurfaceUse&) = delete;
  SurfaceUse& operator=(const SurfaceUse&) = delete;

  void Begin(VideoResource* surface) {
    if (surface == nullptr) return;
    context_.WaitFirstFence(surface);
    surfaces_.push_back(surface);
  }

 private:
  DeviceContext& context_;
  std::vector<VideoResource*>& surfaces_;
};

}  // namespace roz
