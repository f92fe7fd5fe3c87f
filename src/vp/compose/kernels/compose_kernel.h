#pragma once

#include "core/forward.h"
#include "vp/compose/compose_step.h"

namespace roz {

// Whether a kernel draws this pass on an RGB output.
bool HasComposeKernel(u32 passId);

// Some families have no kernels for wide ranges, and none of these makes ten bits of RGB.
bool CanReadP010(const VideoDevice&, ResourceFormat output);
bool CanReadHalfFloats(const VideoDevice&, ResourceFormat output);

// One launch. kResultNotHandled: no kernel takes these pixels.
Result RunComposeKernel(VideoDevice*, const ComposeStep&, const StepContent&,
                        const ComposeFrameValues&);

// Whether there is all that a launch takes of an input. Kernels read frames, also for one field.
bool IsCompleteInput(const StepInput&);

// The data type of images over a surface.
u32 GetChannelType(SurfaceFormat);

}  // namespace roz
