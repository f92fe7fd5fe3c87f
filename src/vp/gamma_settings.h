#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// The exponents for conversions to RGB, by the user's static gamma where that is allowed; else 1.
f32 GetScalerGamma(VideoDevice*);
f32 GetConversionGamma(VideoDevice*);

}  // namespace roz
