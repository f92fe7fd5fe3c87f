#pragma once

#include "platform/types.h"

namespace roz {

// The default probabilities of the VP9 standard in the decoder block's order. Coefficients stand in
// [plane type][reference][band][context][node], with room for six contexts in every band.
extern const u8 kVp9DefaultProbabilities[2039];

}  // namespace roz
