#include "vp/scale/filter_design.h"

#include <algorithm>
#include <cmath>
#include <iterator>

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/video/fast_math.h"

namespace roz {
namespace {

constexpr f32 kPi = 3.1415927f;

f32 Interpolate(f32 x0, f32 y0, f32 x1, f32 y1, f32 x) {
  return y0 + (y1 - y0) / (x1 - x0) * (x - x0);
}

// --- Bandwidth

constexpr f32 kOctave = 6.0206f;  // dB

struct GainPoint {
  f32 gain, bandwidth;
};
constexpr GainPoint kEnlarging[] = {
    {6.021f, 1.430292f}, {4, 1.430292f},  {2, 1.170925f},      {0, 1},
    {-2, 0.875461f},     {-4, 0.769256f}, {-6.021f, 0.673826f}};

constexpr f32 kShrinkingGains[] = {6.021f, 4, 2, 0, -1, -2, -4, -6.021f, -8, -10, -12.041f};
constexpr f32 kShrinking[8][std::size(kShrinkingGains)] = {  // by eighths of the size
    {1.4309f, 1.4309f, 1.4309f, 1, 0.01f, 0.01f, 0.01f, 0.01f, 0.01f, 0.01f, 0.01f},
    {1.4309f, 1.4309f, 1.4309f, 1, 0.631104f, 0.01f, 0.01f, 0.01f, 0.01f, 0.01f, 0.01f},
    {1.4309f, 1.4309f, 1.4309f, 1, 0.852667f, 0.683285f, 0.01f, 0.01f, 0.01f, 0.01f, 0.01f},
    {1.4309f, 1.4309f, 1.211063f, 1, 0.911794f, 0.823094f, 0.632013f, 0.371977f, 0.01f, 0.01f,
     0.01f},
    {1.4309f, 1.4309f, 1.147498f, 1, 0.937014f, 0.877198f, 0.760127f, 0.644078f, 0.525f, 0.388752f,
     0.203904f},
    {1.4309f, 1.308486f, 1.117958f, 1, 0.949518f, 0.901692f, 0.813452f, 0.73117f, 0.656033f,
     0.584572f, 0.515552f},
    {1.4309f, 1.25766f, 1.104867f, 1, 0.95505f, 0.913236f, 0.836873f, 0.76794f, 0.707312f, 0.65209f,
     0.601553f},
    {1.4309f, 1.244853f, 1.100741f, 1, 0.95668f, 0.916528f, 0.84358f, 0.778528f, 0.721578f,
     0.670147f, 0.624064f}};

f32 ComputeGain(f32 zoom, f32 sharpness) {
  if (zoom >= 1) {
    return sharpness < 0 ? Interpolate(-50, -kOctave, 0, 0, sharpness)
                         : Interpolate(0, 0, 50, kOctave, sharpness);
  }
  if (zoom < 0.8f) {
    return sharpness < 0 ? Interpolate(-50, -2 * kOctave, 0, -kOctave, sharpness)
                         : Interpolate(0, -kOctave, 50, -1, sharpness);
  }
  const f32 excess = zoom - 0.8f;
  const f32 neutral = 30.103f * excess - kOctave;
  const f32 gain =
      sharpness < 0 ? neutral : neutral + (35.103f * excess - 1 - neutral) / 50 * sharpness;
  return std::clamp(gain, -12.041f, 6.021f);
}

// The first of two neighbours in a list of falling gains, between which this one lies.
template <typename Gains, typename Get>
u32 FindSegment(const Gains& gains, f32 gain, Get get) {
  const u32 last = u32(std::size(gains)) - 1;
  u32 index = 1;
  while (index < last && get(gains[index]) > gain) ++index;
  return index - 1;
}

}  // namespace

f32 ComputeFilterBandwidth(f32 zoom, f32 sharpness) {
  const f32 gain = ComputeGain(zoom, sharpness);
  if (zoom >= 1) {
    const u32 i = FindSegment(kEnlarging, gain, [](const GainPoint& point) { return point.gain; });
    const GainPoint &low = kEnlarging[i], &high = kEnlarging[i + 1];
    return Interpolate(low.gain, low.bandwidth, high.gain, high.bandwidth, gain);
  }

  const i32 nearest = i32(8 * zoom + 0.5f);
  const i32 row = std::clamp(zoom > f32(nearest) * 0.125f ? nearest : nearest - 1, 1, 7);
  const u32 column = FindSegment(kShrinkingGains, gain, [](f32 value) { return value; });
  const auto getBandwidth = [&](u32 index) {
    return Interpolate(f32(row) * 0.125f, kShrinking[row - 1][index], f32(row + 1) * 0.125f,
                       kShrinking[row][index], zoom);
  };
  return Interpolate(kShrinkingGains[column], getBandwidth(column), kShrinkingGains[column + 1],
                     getBandwidth(column + 1), gain);
}

// --- Weights

namespace {

template <typename Window>
void FillWeights(f32* weights, u32 taps, u32 phases, f32 cutoff, Window window) {
  for (u32 phase = 0; phase < phases; ++phase, weights += taps) {
    f32 sum = 0;
    for (u32 tap = 0; tap < taps; ++tap) {
      const u32 steps = 2 * (phases - phase) + 2 * phases * tap;
      const f32 x = (f32(steps) / f32(taps * phases) - 1) * kPi * cutoff;
      weights[tap] = window(x);
      sum += weights[tap];
    }
    if (sum == 0) {
      ROZ_LOG(kLogVideoProcess);
      continue;
    }
    for (u32 tap = 0; tap < taps; ++tap) weights[tap] /= sum;
  }
}

}  // namespace

void ComputePolyphaseWeights(f32* weights, u32 taps, u32 phases, FilterWindow window,
                             f32 windowScale, f32 cutoff) {
  const f32 half = f32(taps) * windowScale * 0.5f;
  switch (window) {
    case FilterWindow::OnlyWhenFull:
      if (f32(taps) * 0.5f > cutoff) return FillWeights(weights, taps, phases, cutoff, Sinc<f32>);
      break;
    case FilterWindow::Scaled:
      windowScale = half;
      break;
    case FilterWindow::Reciprocal:
      windowScale = 1 / half;
      break;
    case FilterWindow::Wider:
      windowScale = 1 / (f32(taps + 2) * windowScale * 0.5f);
      break;
  }
  FillWeights(weights, taps, phases, cutoff,
              [=](f32 x) { return Sinc(x) * Sinc(x * windowScale); });
}

void ComputePolyphaseWeights32(f32* weights, u32 taps, f32 windowScale, f32 cutoff) {
  FillWeights(weights, taps, 32, cutoff, [=](f32 x) { return Sinc(x) * Sinc(x * windowScale); });
}

}  // namespace roz
