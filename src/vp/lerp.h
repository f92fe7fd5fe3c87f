#pragma once

#include "platform/types.h"

namespace roz {

// `a` where t is 0, `b` where it is 1, and on along the same line.
constexpr f32 LerpFloat(f32 a, f32 b, f32 t) { return a + (b - a) * t; }

}  // namespace roz
