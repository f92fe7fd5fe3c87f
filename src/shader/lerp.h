#pragma once

#include "platform/types.h"

namespace roz {

// From `a` at 0 to `b` at 1, and beyond.
constexpr f32 LerpFloat(f32 a, f32 b, f32 t) { return a + (b - a) * t; }

}  // namespace roz
