#pragma once

#include "core/forward.h"
#include "vp/compose/compose_step.h"

// Kernels that write both planes of an NV12 or P010 picture.
namespace roz {

// One video.
Result RunVideoToNv12Kernel(VideoDevice*, const ComposeStep&, const StepContent&,
                            const ComposeFrameValues&);

// One color, by two launches.
Result FillNv12Background(VideoDevice*, const FloatRect& to, u32 fillColor,
                          const ComposeFrameValues&);

}  // namespace roz
