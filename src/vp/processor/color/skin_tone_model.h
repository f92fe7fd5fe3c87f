#pragma once

#include <array>
#include <span>

#include "platform/types.h"

namespace roz {

inline constexpr u32 kSkinToneBins = 256;
using SkinToneCurve = std::array<f32, kSkinToneBins>;

// A bell over a histogram; the error is relative to its amplitude, and small is good.
struct SkinTonePeak {
  f32 centre = 0, amplitude = 0, variance = 0, error = 0;
};

// How far a bell is from the curve around its centre.
f32 GaussianFitError(const SkinToneCurve&, i32 centre, f32 amplitude, f32 variance);

// The best bell whose centre is less than `range` away.
SkinTonePeak FitGaussian(const SkinToneCurve&, i32 centre, i32 range, f32 leastVariance,
                         f32 greatestVariance);

// Where skin lies among the colours of a picture, followed from frame to frame. It is the CPU's
// form of what a GPU program does.
class SkinToneModel {
 public:
  // The table of the GPU is made of these.
  SkinTonePeak peaks[2];
  f32 lumaFactor = 1;

  // The histograms count in units of `scale`.
  using Histogram = std::span<const u16, kSkinToneBins>;
  void Update(Histogram first, Histogram second, u32 scale, f32 luma);

 private:
  void EstimateModel(f32 luma);  // from the curves
  void EstimateFirstPeak();
  void EstimateSecondPeak();
  f32 FindSecondCentre() const;
  bool Weigh(i32 centre, f32* error) const;
  void Blend(SkinTonePeak* peak, const SkinTonePeak& newest) const;
  f32 Mix(f32 old, f32 newest) const { return old * (1 - weight_) + newest * weight_; }

  f32 weight_ = 1;  // of the newest frame
  f32 meanLevel_ = 0;
  SkinToneCurve first_ = {}, smoothedFirst_ = {}, second_ = {};
};

}  // namespace roz
