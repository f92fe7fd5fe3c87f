#pragma once

#include <limits>

#include "platform/types.h"

namespace roz {

struct FloatPoint {
  f32 x = 0, y = 0;
};

struct FloatRect {
  f32 left = 0, top = 0, right = 0, bottom = 0;
  static FloatRect FromSize(u32 width, u32 height);
};

template <typename Integer>
constexpr Integer TruncateTo(f64 value) {  // saturating; not-a-number gives 0
  using Limits = std::numeric_limits<Integer>;
  if (value != value) return 0;
  return value <= f64(Limits::min())   ? Limits::min()
         : value >= f64(Limits::max()) ? Limits::max()
                                       : Integer(value);
}

}  // namespace roz
