#pragma once

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

// The curve from a video's colours to RGB: x^inverseGamma, but a line for the darkest ones.
struct ComposeGamma {
  f32 inverseGamma = 1, linearSlope = 0;  // as here: the colours stay
};

// By the user's static gamma where that is allowed; then the job is marked.
ComposeGamma GetComposeGamma(VideoDevice*);

}  // namespace roz
