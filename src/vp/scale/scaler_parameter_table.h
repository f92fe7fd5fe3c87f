#pragma once

#include "platform/types.h"

namespace roz {

// How one direction of a picture is reduced. Filters are sums of cosines; the weights raise their
// middle and their highest frequencies.
struct ScalerParameters {
  f32 factor = 1;
  f32 firstFactor = 1;                    // what the first of two stages divides by; 1: nothing
  f32 firstMiddle = 1, firstHighest = 1;  // weights of its filter
  f32 lastMiddle = 1, lastHighest = 1;    // of the last stage's
  f32 sharpening = 0;                     // of the result

  bool needsTwoStages = false;
};

// For any factor; those outside 1 to 12 count as the nearest.
ScalerParameters GetScalerParameters(f32 factor);

}  // namespace roz
