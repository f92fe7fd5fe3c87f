#pragma once

#include <array>

#include "platform/types.h"

namespace roz {

// Noise of -0.5 to 0.5 that filters add, so that smooth areas show no steps.
extern const std::array<f32, 256> kNoiseTable;

}  // namespace roz
