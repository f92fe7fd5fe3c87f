#include "vp/enhance/adaptivity/mnr_parameters.h"

#include <algorithm>
#include <cmath>

namespace roz {
namespace {

i32 Mix(i32 a, i32 b, f32 t) { return i32(f32(b - a) * t + f32(a) + 0.5f); }

MnrParameters Mix(const MnrParameters& a, const MnrParameters& b, f32 t) {
  MnrParameters mixed;
  for (u32 i = 0; i < 3; ++i) mixed.thresholds[i] = Mix(a.thresholds[i], b.thresholds[i], t);
  mixed.range = Mix(a.range, b.range, t);
  mixed.gain = Mix(a.gain, b.gain, t);
  mixed.hasSecondRun = Mix(a.hasSecondRun, b.hasSecondRun, t);
  for (u32 i = 0; i < 8; ++i) mixed.shape[i] = (b.shape[i] - a.shape[i]) * t + a.shape[i];
  return mixed;
}

}  // namespace

void ComputeMnrParameters(u32 width, u32 height, f32 strength, MnrParameters& parameters) {
  // Larger pictures have wider noise.
  const f32 size = std::clamp(f32(std::min(width, height)), 480.0f, 1080.0f) / 600;
  const f32 middle = 0.3f * size + 0.6f, wide = 0.4f * size + 0.4f;
  const MnrParameters weak = {
      .thresholds = {20, 45, 4},
      .range = 3,
      .shape = {0.8f, 0, 1, 0.35f * size + 3, middle, std::min(0.25f * size + 0.3f, middle)}};
  MnrParameters medium = weak;
  medium.thresholds[0] = 30;
  medium.thresholds[2] = 7;
  medium.range = 5;
  medium.gain = 30;
  const MnrParameters strong = {
      .thresholds = {55, 30, 11 - i32(3 * size)},
      .range = 10,
      .gain = 66,
      .hasSecondRun = 1,
      .shape = {1, 0, 0.4f, 0.35f * size + 0.25f, wide, std::min(0.75f * size + 0.25f, wide), wide,
                std::min(size, wide)}};
  if (strength > 0 && strength < 0.5f) {
    parameters = Mix(weak, medium, 2 * strength);
  } else if (strength >= 0.5f && strength <= 1) {
    parameters = Mix(medium, strong, 2 * (strength - 0.5f));
  } else {
    parameters.range = parameters.hasSecondRun = 0;
  }
}

void FillMnrConstants(f32 table[64], const MnrParameters& parameters, f32 sigma) {
  constexpr u32 kWeights = 32;
  const auto fall = [sigma](u32 difference) {
    return f32(std::exp(f64(-(f32(difference) / 255 / sigma))));
  };
  const f32 last = sigma > 0.01f ? fall(kWeights - 1) : 0;
  for (u32 i = 0; i < kWeights; ++i) {
    table[i] = sigma > 0.01f ? (fall(i) - last) / (1 - last) : 0;
  }
  const f32* const p = parameters.shape;
  const f32 shape[kWeights] = {1, 0, 0, 1, p[0], p[1], 1, p[2], p[3], 1, p[4], p[5], 0, 0, 0, 0,
                               1, 0, 0, 1, 0,    0,    1, 0,    0,    1, p[6], p[7], 0, 0, 0, 0};
  std::copy_n(shape, kWeights, table + kWeights);
}

}  // namespace roz
