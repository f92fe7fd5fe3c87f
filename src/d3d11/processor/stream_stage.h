#pragma once

#include "core/forward.h"
#include "core/root_object.h"
#include "platform/host/d3d11_video_ddi.h"

namespace roz {

class HostVideoProcessor;

// One call of the host's Blt, its arguments checked: every enabled stream has all its views.
struct BltCall {
  VideoDevice& device;
  HostVideoProcessor& processor;
  u32 outputFrame = 0, streamCount = 0;
  const BltStream11* streams = nullptr;
};

// Describes the enabled streams to the composer, which draws them into the targets. The right one
// is for stereo output. With `composes` off, a single plain stream is only converted.
Result RunStreamStage(const BltCall&, VideoResource* target, VideoResource* rightTarget,
                      bool composes);

}  // namespace roz
