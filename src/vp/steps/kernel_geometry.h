#pragma once

#include <cmath>

#include "compute/kernel_launcher.h"
#include "core/float_rect.h"
#include "core/forward.h"
#include "vp/component_order.h"

// What the launches of picture kernels have in common.
namespace roz {

// Finite, with something in it. Nothing else may reach a division by its size.
inline bool HasExtent(const FloatRect& rect) {
  return std::isfinite(rect.left) && std::isfinite(rect.top) && std::isfinite(rect.right) &&
         std::isfinite(rect.bottom) && rect.right > rect.left && rect.bottom > rect.top;
}

// Edges without their fractions.
struct TruncatedRect {
  TruncatedRect() = default;
  explicit TruncatedRect(const FloatRect& rect)
      : left(TruncateTo<i32>(rect.left)),
        top(TruncateTo<i32>(rect.top)),
        right(TruncateTo<i32>(rect.right)),
        bottom(TruncateTo<i32>(rect.bottom)) {}

  i32 left = 0, top = 0, right = 0, bottom = 0;
};

// The nearest edges. Where a part of a picture begins within a chroma sample, it is off by half of
// it at most.
inline TruncatedRect RoundRect(const FloatRect& rect) {
  constexpr f32 kHalf = 0.5f;
  return TruncatedRect(
      {rect.left + kHalf, rect.top + kHalf, rect.right + kHalf, rect.bottom + kHalf});
}

struct TruncatedSize {
  explicit TruncatedSize(const FloatRect& rect)
      : width(TruncateTo<i32>(rect.right - rect.left)),
        height(TruncateTo<i32>(rect.bottom - rect.top)) {}

  i32 width, height;
};

// Where a kernel samples a plane along one axis, with the whole plane as 1: the middle of the first
// element, the same for the chroma of subsampled pictures, and the way to the next element.
struct SamplingSteps {
  SamplingSteps(f32 from, f32 length, i32 targetLength, u32 planeLength)
      : start(f32(f64(from) + 0.5) / f32(planeLength)),
        chromaStart(f32(from / f32(planeLength) + 1.0 / planeLength)),
        step(1.0f / f32(targetLength) * length / f32(planeLength)) {}

  f32 start, chromaStart, step;
};

inline constexpr KnvImageFormat kOneChannel = {kKnvOrderR, kKnvUnorm8};
inline constexpr KnvImageFormat kTwoChannels = {kKnvOrderRG, kKnvUnorm8};
inline constexpr KnvImageFormat kFourChannels = {kKnvOrderRGBA, kKnvUnorm8};
inline constexpr KnvImageFormat kOneInteger = {kKnvOrderR, kKnvUint8};
inline constexpr KnvImageFormat kTwoIntegers = {kKnvOrderRG, kKnvUint8};
inline constexpr KnvImageFormat kFourIntegers = {kKnvOrderRGBA, kKnvUint8};

// In which kernels see the channels of RGB pictures, blue first.
constexpr u32 GetChannelOrder(ResourceFormat format) {
  return HasRedFirst(format) ? kKnvOrderBGRA : kKnvOrderRGBA;
}

// One argument of three for a matrix.
struct MatrixRow {
  f32 x, y, z, w;
};

// The next arguments, one for each value.
template <typename... Values>
void AddValues(KernelLauncher& launch, const Values&... values) {
  (launch.Value(&values, sizeof(values)), ...);
}

// As many work items as the width and the height. Without any there is nothing to do.
inline bool RunOver(KernelLauncher& launch, i32 width, i32 height) {
  const u32 global[] = {u32(width), u32(height)};
  return width <= 0 || height <= 0 || launch.RunOver(2, global);
}

}  // namespace roz
