#pragma once

#include <span>

#include "core/forward.h"
#include "platform/host/d3d11_video_ddi.h"

namespace roz {

struct VideoProcessorOutputState;
struct VideoProcessorStreamState;

// One output frame from the streams: the entry of the host.
HResult VideoProcessorBlt(VideoDevice*, const HostObject11* processor,
                          const HostObject11* outputView, u32 outputFrame, u32 streamCount,
                          const BltStream11* streams);

// Whether the streams need the composer's full work, and not only a conversion or a copy. Surfaces
// of disabled streams may be null, but not the first.
bool IsComplexBlt(std::span<const VideoResource* const> inputs, const VideoResource& output,
                  const VideoProcessorStreamState* states, const VideoProcessorOutputState&);

}  // namespace roz
