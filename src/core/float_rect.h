#pragma once

#include <algorithm>
#include <cmath>
#include <limits>

#include "platform/types.h"

namespace roz {

struct FloatPoint {
  bool operator==(const FloatPoint&) const = default;

  f32 x = 0, y = 0;
};

struct FloatRect {
  f32 left = 0, top = 0, right = 0, bottom = 0;

  bool operator==(const FloatRect&) const = default;

  static constexpr FloatRect FromSize(u32 width, u32 height) {
    return {0, 0, f32(width), f32(height)};
  }
};

constexpr bool IsEmpty(const FloatRect& rect) {
  return !(rect.left < rect.right && rect.top < rect.bottom);
}

constexpr bool HaveSameSize(const FloatRect& a, const FloatRect& b) {
  return a.right - a.left == b.right - b.left && a.bottom - a.top == b.bottom - b.top;
}

// The chroma samples that a part of a picture touches, each of two by two pixels. Those at an odd
// edge belong to both sides of it: whoever writes either side writes them.
inline FloatRect GetChromaRect(const FloatRect& pixels) {
  return {std::floor(pixels.left / 2), std::floor(pixels.top / 2), std::ceil(pixels.right / 2),
          std::ceil(pixels.bottom / 2)};
}

// All pixels of those samples.
inline FloatRect AlignToChroma(const FloatRect& pixels) {
  const FloatRect samples = GetChromaRect(pixels);
  return {2 * samples.left, 2 * samples.top, 2 * samples.right, 2 * samples.bottom};
}

// The integer part, as far as the type reaches; 0 for what is not a number.
template <typename Integer>
constexpr Integer TruncateTo(f64 value) {
  using Limits = std::numeric_limits<Integer>;
  if (value != value) return 0;
  if (value <= f64(Limits::min())) return Limits::min();
  if (value >= f64(Limits::max())) return Limits::max();
  return Integer(value);
}

// Whole samples up to an edge. A picture of which less than one is seen still has that one.
constexpr u32 CountSamples(f32 edge) { return std::max(TruncateTo<u32>(edge), 1u); }

}  // namespace roz
