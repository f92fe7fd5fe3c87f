#pragma once

#include "platform/types.h"

namespace roz {

// Weights of filters with several taps, for positions between two texels.

// How wide a filter's pass band is, so that a change of the size neither loses detail nor shows
// patterns. zoom: target size by source size; sharpness: -50 to 50, 0 for neutral.
f32 ComputeFilterBandwidth(f32 zoom, f32 sharpness);

enum class FilterWindow : u32 {
  Scaled = 0,       // as wide as the taps
  Reciprocal = 1,   // the same the other way round
  Wider = 2,        // for two taps more
  OnlyWhenFull = 3  // none if the cutoff lies within the taps
};

// `taps` weights for each of `phases` positions; those of one position have the sum 1.
void ComputePolyphaseWeights(f32* weights, u32 taps, u32 phases, FilterWindow, f32 windowScale,
                             f32 cutoff);

// For 32 positions, with a window of its own scale.
void ComputePolyphaseWeights32(f32* weights, u32 taps, f32 windowScale, f32 cutoff);

}  // namespace roz
