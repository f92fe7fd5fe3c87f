#pragma once

#include <cmath>

#include "platform/types.h"

namespace roz {

// The angle of (x, y) in radians, to the nearest of 512 slopes in each eighth of the circle.
f32 FastAtan2(f32 y, f32 x);

// Luminance in cd/m2 as a PQ code of 0 to 1.
f32 LinearToPq(f32 luminance);

// sin(x) / x, for the windows of filters.
template <class Float>
Float Sinc(Float x) {
  constexpr f64 kZero = 5e-20;
  return std::abs(f64(x)) <= kZero ? 1 : Float(std::sin(f64(x))) / x;
}

}  // namespace roz
