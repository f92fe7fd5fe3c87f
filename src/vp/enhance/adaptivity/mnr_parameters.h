#pragma once

#include "platform/types.h"

namespace roz {

// What the programs against mosquito noise (operations 115 to 119) work with.
struct MnrParameters {
  bool operator==(const MnrParameters&) const = default;

  i32 thresholds[3] = {};  // for finding it; the first also for the last map
  i32 spreading[4] = {1, 7, 35, 78};
  i32 range = 0;         // of the weights, in hundredths
  i32 gain = 0;          // above 1, in hundredths
  i32 hasSecondRun = 0;  // more than 0: smooths twice
  f32 shape[8] = {};     // of the weights
};

// For a strength of 0 to 1. 0 and what lies outside only switch the smoothing off.
void ComputeMnrParameters(u32 width, u32 height, f32 strength, MnrParameters&);

// The weights by the difference of two samples, then their shape; sigma: the range.
void FillMnrConstants(f32 table[64], const MnrParameters&, f32 sigma);

}  // namespace roz
