#pragma once

#include "platform/types.h"

namespace roz {

// Of standard definition; an empty picture isn't.
constexpr bool IsSmallPicture(u32 width, u32 height) { return width * height - 1 < 442'368; }

// Up to high definition.
constexpr bool IsMidSizedPicture(u32 width, u32 height) {
  return width * height - 442'369 <= 2'088'960 - 442'369;
}

}  // namespace roz
