#pragma once

#include "core/float_rect.h"
#include "core/forward.h"

namespace roz {

// Plots the two words that the motion analysis leaves in a transform, in the lower right corner of
// the rectangle. Only a tuning value switches it on.
void DrawStatusOverlay(VideoDevice*, SurfaceBase* luma, const FloatRect&,
                       const f32 (&transform)[4][4]);

}  // namespace roz
