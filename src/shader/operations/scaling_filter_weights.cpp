/*
 * Works out the weights of a four-tap scaling filter and packs them for a GPU register or writes
 * them as a table. ComputeTaps samples SampleKernel at four neighbouring texels, phase by phase,
 * and divides by their sum so that brightness is kept. From a ratio of 1 up the kernel is a cubic,
 * below 1 a windowed sinc that cuts off fine detail. ScalingFilterState does this for both
 * directions and keeps the packed words until a ratio changes.
 */
#include "shader/operations/scaling_filter_weights.h"

#include <algorithm>
#include <cmath>

#include "core/video/fast_math.h"

namespace roz {

namespace {

// Coefficient of the cubic kernel: how far it overshoots.
f32 GetOvershoot(f32 sharpness) { return -0.5f - sharpness * 0.1f; }

// The cubic convolution kernel on the first texel from its centre, and on the second one.
template <typename Float>
Float CubicInside(Float a, Float x) {
  // 1 at x = 0 and 0 at x = 1, whatever `a` is, so at phase 0 a texel keeps its own value.
  return ((a + 2) * x - (a + 3)) * x * x + 1;
}
template <typename Float>
Float CubicOutside(Float a, Float x) {
  return ((x - 5) * a * x + 8 * a) * x - 4 * a;
}

// The kernel at `step` / `steps` texels from its centre.
f32 SampleKernel(i32 step, i32 steps, f32 ratio, f32 sharpness) {
  // Only the last tap at phase 0 gets here, where step is exactly 2 * steps.
  if (step >= 2 * steps) return 0;
  if (ratio >= 1) {
    const f32 x = f32(std::abs(step)) / f32(steps), a = GetOvershoot(sharpness);
    return x < 1 ? CubicInside(a, x) : CubicOutside(a, x);
  }
  const f32 loss = sharpness * 0.01f;
  // The limit of the product below, since sin(x) / x has no value at 0. A sharpness of 4 gives
  // 0.96.
  if (step == 0) return 1 - loss;
  constexpr f32 kPi = 3.1415927f;
  const f32 position = f32(step), cutOff = ratio * kPi / f32(steps), wide = cutOff / 16;
  const f32 window = kPi / f32(2 * steps);  // two lobes
  return (Sinc(position * cutOff) - Sinc(position * wide) * loss) * Sinc(position * window);
}

// Four weights for each of the first phases, of which a texel has `steps`.
void ComputeTaps(f32 ratio, f32 sharpness, i32 steps, i32 phases, f32* taps) {
  for (i32 phase = 0; phase < phases; ++phase, taps += 4) {
    f32 sum = 0;
    for (i32 tap = 0; tap < 4; ++tap) {
      // With 16 steps, phase 4 samples at -20, -4, 12 and 28.
      taps[tap] = SampleKernel((tap - 1) * steps - phase, steps, ratio, sharpness);
      sum += taps[tap];
    }
    const f32 scale = 1 / sum;
    for (i32 tap = 0; tap < 4; ++tap) taps[tap] *= scale;
  }
}

// Sign and magnitude, with nine bits behind the point.
u32 EncodeWeight(f32 weight) {
  // -0.5 becomes 0x100 | 0x400 = 0x500. A magnitude of 2 or more would run into the sign bit.
  const u32 magnitude = TruncateTo<u32>(std::fabs(weight) * 512);
  return (magnitude | (weight < 0 ? 0x400 : 0)) & 0x7FF;
}

// The fields fill 32 bits exactly, as the bit_cast in EncodeWeights needs.
struct WeightWord {
  u32 second : 11, first : 11;
  u32 pair : 1;  // of the four taps
  u32 phase : 4;
  u32 isVertical : 1;
  u32 unused : 4;
};

u32* EncodeWeights(const f32 weights[kScalingPhases][4], bool isVertical, u32* words) {
  for (u32 phase = 0; phase < kScalingPhases; ++phase) {
    for (u32 pair = 0; pair < 2; ++pair) {
      const f32* const taps = weights[phase] + 2 * pair;
      const WeightWord word = {.second = EncodeWeight(taps[1]),
                               .first = EncodeWeight(taps[0]),
                               .pair = pair,
                               .phase = phase,
                               .isVertical = isVertical};
      *words++ = std::bit_cast<u32>(word);
    }
  }
  // 18 words past the start, which is where GetWords puts the other direction.
  return words;
}

}  // namespace

void ComputeScalingFilterTaps(f32 ratio, f32 sharpness, f32 weights[kScalingPhases][4]) {
  constexpr i32 kSteps = 16;
  ComputeTaps(ratio, sharpness, kSteps, kScalingPhases, weights[0]);
}

std::span<const u32> ScalingFilterState::GetWords(const FloatRect& toRect,
                                                  const FloatRect& fromRect) {
  const f32 toWidth = toRect.right - toRect.left, toHeight = toRect.bottom - toRect.top;
  const f32 fromWidth = fromRect.right - fromRect.left, fromHeight = fromRect.bottom - fromRect.top;
  if (toWidth == 0 || toHeight == 0 || fromWidth == 0 || fromHeight == 0) return {};

  const f32 ratioX = toWidth / fromWidth, ratioY = toHeight / fromHeight;
  // NaN differs from every number, so the first call computes. A change in one direction renews
  // both.
  if (ratioX != ratioX_ || ratioY != ratioY_) {
    f32 weights[kScalingPhases][4];
    ComputeScalingFilterTaps(ratioX, kScalingSharpness, weights);
    u32* const second = EncodeWeights(weights, false, words_);
    ComputeScalingFilterTaps(ratioY, kScalingSharpness, weights);
    EncodeWeights(weights, true, second);
    ratioX_ = ratioX;
    ratioY_ = ratioY;
  }
  // The span points into this object: a later call with other ratios overwrites what it shows.
  return words_;
}

void ComputeCubicFilterWeights(f32 weights[4 * kCubicPhases], f32 sharpness) {
  const f64 a = GetOvershoot(sharpness);
  for (u32 phase = 0; phase < kCubicPhases; ++phase) {
    const f64 t = f64(phase) / kCubicPhases;
    // Distances to the texels at -1, 0, 1 and 2. With a sharpness of 4, `a` is -0.9, and t = 0.5
    // gives -0.1125, 0.6125, 0.6125 and -0.1125.
    const f64 taps[] = {CubicOutside(a, 1 + t), CubicInside(a, t), CubicInside(a, 1 - t),
                        CubicOutside(a, 2 - t)};
    const f64 sum = taps[0] + taps[1] + taps[2] + taps[3];
    for (const f64 tap : taps) *weights++ = f32(tap / sum);
  }
}

void BuildResamplingTable(f32 weights[4 * kCubicPhases], f32 cutoff, f32 sharpness) {
  // Steps and phases are equal here, so the table spans a whole texel and not just its first half.
  ComputeTaps(cutoff, sharpness, kCubicPhases, kCubicPhases, weights);
}

}  // namespace roz
