#pragma once

#include "platform/types.h"

namespace roz {

// How one direction of a picture is reduced. Filters are sums of cosines; the weights raise their
// middle and their highest frequencies.
struct ScalerParameters {
  f32 factor = 1;
  f32 firstFactor = 1;                    // of the first of two stages, 2; 1: nothing is left to it
  f32 firstMiddle = 1, firstHighest = 1;  // weights of its filter
  f32 lastMiddle = 1, lastHighest = 1;    // of the last stage's
  f32 sharpening = 0;                     // of the result

  bool needsTwoStages = false;
};

// Between the rows of a table that goes from 1 to 12; the factor's own limits are those.
ScalerParameters GetScalerParameters(f32 factor);

}  // namespace roz
