#include "core/video/fast_math.h"

#include <algorithm>
#include <array>
#include <cmath>
#include <numbers>

namespace roz {
namespace {

constexpr f32 kPi = std::numbers::pi_v<f32>;
constexpr u32 kSlopes = 512;

constexpr auto kAngles = [] {
  std::array<f32, kSlopes> angles = {};
  for (u32 i = 0; i < kSlopes; ++i) angles[i] = f32(__builtin_atan(f64(i) / kSlopes));
  return angles;
}();

// The angle whose tangent is p / q, for 0 <= p < q.
f32 GetAngle(f32 p, f32 q) { return kAngles[std::min(u32(p / q * kSlopes + 0.5f), kSlopes - 1)]; }

}  // namespace

f32 FastAtan2(f32 y, f32 x) {
  if (x == 0 && y != 0) return y > 0 ? kPi / 2 : -kPi / 2;
  if (y == 0) return x > 0 ? 0 : kPi;
  const f32 width = std::fabs(x), height = std::fabs(y);
  f32 angle = kPi / 4;  // of (|x|, |y|)
  if (height < width) angle = GetAngle(height, width);
  if (height > width) angle = kPi / 2 - GetAngle(width, height);
  if (x < 0) angle = kPi - angle;
  return y < 0 ? -angle : angle;
}

f32 LinearToPq(f32 luminance) {
  constexpr f64 kM1 = 2610.0 / 16384, kM2 = 2523.0 / 4096 * 128;
  constexpr f64 kC1 = 3424.0 / 4096, kC2 = 2413.0 / 4096 * 32, kC3 = 2392.0 / 4096 * 32;
  const f32 power = f32(std::pow(luminance / 10000.0, kM1));
  return f32(std::pow((kC2 * power + kC1) / (kC3 * power + 1), kM2));
}

}  // namespace roz
