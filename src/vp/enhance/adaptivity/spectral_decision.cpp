#include "vp/enhance/adaptivity/spectral_decision.h"

#include <algorithm>
#include <cmath>
#include <numeric>

namespace roz {
namespace {

constexpr f32 kEpsilon = 1.1920929e-07f;
constexpr u32 kUsedBins = 127;

using Profile = f32[SpectralDecision::kBins];

// Means over 2 * radius + 1 neighbours, around the end.
void Smooth(const Profile& from, Profile& to, u32 radius) {
  constexpr u32 kMask = SpectralDecision::kBins - 1;
  f32 sum = 0;
  for (u32 i = 0; i <= 2 * radius; ++i) sum += from[(i - radius) & kMask];
  for (u32 i = 0; i <= kMask; ++i) {
    to[i] = sum / f32(2 * radius + 1);
    sum += from[(i + radius + 1) & kMask] - from[(i - radius) & kMask];
  }
}

// Of a history that has so many entries yet
f32 GetMean(const f32* values, u32 count) {
  return std::accumulate(values, values + count, 0.0f) / f32(count);
}

f32 KeepNumber(f32 value) { return std::isfinite(value) ? value : 0; }

}  // namespace

void SpectralDecision::Add(const f32 spectrum[kBins / 2], u32 lowBins, u32 pictureWidth) {
  constexpr f32 kRatioToBegin = 0.15f, kRatioToStay = 0.2025f;
  constexpr f32 kSlopeToBegin = 1, kSlopeToStay = 1.45f;
  constexpr f32 kJump = 0.75f;
  if (picture_ == 0) return;
  const f32 total = std::accumulate(spectrum, spectrum + kUsedBins, 0.0f);
  const f32 high = std::accumulate(spectrum + lowBins + 1, spectrum + kUsedBins, 0.0f);
  const f32 low = total - high - spectrum[0];
  const f32 ratio = low != 0 ? KeepNumber(high / low) : 0;
  const u32 slot = (picture_ - 1) % kHistory, count = std::min(picture_, kHistory);
  ratios_[slot] = ratio;
  slopes_[slot] = MeasureSlope(spectrum, pictureWidth);

  const f32 meanRatio = GetMean(ratios_, count), meanSlope = GetMean(slopes_, count);
  if (std::abs(ratio - meanRatio) > kJump * meanRatio) NoteChange();
  if (!isNoisy_ && picture_ - lastChange_ > kHistory) return;
  isNoisy_ = meanRatio > 0 && meanRatio < (isNoisy_ ? kRatioToStay : kRatioToBegin) &&
             meanSlope > 0 && meanSlope < (isNoisy_ ? kSlopeToStay : kSlopeToBegin);
}

// Low where the spectrum falls steeply at one place, as it does after strong compression.
f32 SpectralDecision::MeasureSlope(const f32 spectrum[kBins / 2], u32 pictureWidth) {
  constexpr u32 kHalf = kBins / 2;
  Profile levels, smooth, slopes;
  for (u32 i = 0; i < kHalf; ++i) {
    const f32 level = f32(std::log(f64(spectrum[std::max(i, 1u)] + kEpsilon)));
    levels[i] = levels[kBins - 1 - i] = KeepNumber(level);
  }
  Smooth(levels, smooth, 12);
  Smooth(smooth, slopes, 8);
  for (u32 i = 0; i + 1 < kBins; ++i) slopes[i] = slopes[i + 1] - slopes[i];
  slopes[kBins - 1] = slopes[kBins - 2];

  // The steepest fall, and how far around it half of that is reached.
  f32 steepest = 0;
  u32 place = 0;
  for (u32 i = 0; i < kHalf; ++i) {
    if (slopes[i] > steepest) continue;
    steepest = slopes[i];
    place = i;
  }
  const f32 fall = std::abs(steepest);
  u32 left = place, right = place;
  while (left > 0 && -slopes[left] > fall / 2) --left;
  while (right < kHalf && -slopes[right] > fall / 2) ++right;
  const f32 position = f32(left + right) / kBins;

  const f32 widthFactor = (f32(std::max(pictureWidth, 720u)) - 720) / 1200 * 1.6f + 1;
  const f32 upper = std::min(slopes[102], slopes[103]), lower = std::min(slopes[89], slopes[90]);
  const auto compare = [&](f32 slope) {
    return f32(f64(fall) / f64(std::abs(slope) * widthFactor + kEpsilon));
  };
  const f32 byUpper = compare(upper), byBoth = std::min(1.5f * byUpper, compare(lower));
  f32 strength = lower >= 0 ? std::max(0.7f, 0.3f * byBoth) : 0.2f * byBoth;
  strength += upper >= 0 ? std::max(0.7f, 0.07f * byUpper) : 0.05f * byUpper;
  if (position > 0.53f || position < 0.27f) strength = std::min(0.3f, strength);

  const f32 change = strength / (slopeStrength_ + kEpsilon);
  if (change >= 0.03f && change <= 30) strength = 0.4f * strength + 0.6f * slopeStrength_;
  slopeStrength_ = 1.18f * strength;
  return 1 / (strength + kEpsilon);
}

}  // namespace roz
