#include "vp/processor/contrast/contrast_curve_tracker.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "core/float_rect.h"

namespace roz {
namespace {

constexpr u32 kBlack = 20, kWhite = 235, kVideoLevels = kWhite - kBlack + 1;
constexpr f32 kWellUsed = 0.025f;  // share of the pixels

// How far the curve may be moved at one end: up to the first level from there that is in use.
i32 FindRoom(i32 wanted, const auto& isUsed) {
  i32 room = 1;
  while (room < wanted && !isUsed(room)) ++room;
  return room;
}

}  // namespace

f32 RateCurve(std::span<const f32> offsets, std::span<const u32> histogram, u32 threshold) {
  const u32 last = u32(histogram.size()) - 1;
  // The last level always ends the search.
  const auto getCount = [&](u32 level) {
    return level == last ? histogram[level] + threshold + 1 : histogram[level];
  };
  f32 sum = 0, weight = 1;
  for (u32 level = 0; level < last; ++level) {
    if (getCount(level) <= threshold) continue;
    const u32 first = level;
    u32 pixels = 0;
    f32 total = 0;
    for (; level <= last && getCount(level) > threshold; ++level) {
      pixels += getCount(level);
      total += offsets[level];
    }
    const u32 length = level - first;
    if (length < 2) continue;
    const f32 mean = total / f32(length);
    f32 spread = 0;
    for (u32 i = first; i < level; ++i) spread = f32(spread + std::fabs(f64(offsets[i] - mean)));
    weight += f32(pixels);
    sum += spread / f32(length * length) * f32(pixels);
  }
  return sum / weight + 1;
}

void ContrastCurveTracker::Reset() {
  std::ranges::fill(reference_, 0);
  std::ranges::fill(smoothedOffsets_, 0.0f);
  smoothedGain_ = 0;
}

void ContrastCurveTracker::Update(const u32* histogram, u32 pixelCount, const Settings& settings) {
  if (pixelCount == 0) return;
  BuildOffsets(histogram, pixelCount, settings);
  const f32 gain =
      RateCurve(offsets_, {histogram, kLevels}, TruncateTo<u32>(f32(pixelCount) * kWellUsed));

  // A new scene, in which half of the pixels have other levels, replaces all at once.
  constexpr i32 kAll = 256;
  u64 difference = 0;
  for (u32 i = 0; i < kLevels; ++i) difference += u32(std::abs(i32(histogram[i]) - reference_[i]));
  const i32 share = i32(std::min<u64>(difference * kAll / pixelCount, kAll));
  const f32 part = f32(share) / kAll;
  for (u32 i = 0; i < kLevels; ++i) {
    reference_[i] += i32(i64(i32(histogram[i]) - reference_[i]) * share / kAll);
    smoothedOffsets_[i] += (offsets_[i] - smoothedOffsets_[i]) * part;
    lut_[i] = f32(i) + smoothedOffsets_[i];
  }
  smoothedGain_ += (gain - smoothedGain_) * part;
}

// An even use of the video levels, except that no level counts for more than a share of all pixels.
void ContrastCurveTracker::BuildOffsets(const u32* histogram, u32 pixelCount,
                                        const Settings& settings) {
  const u32 cap = TruncateTo<u32>(f32(pixelCount) * kWellUsed);
  u32 excess = 0;
  for (u32 i = 0; i < kLevels; ++i) excess += histogram[i] - std::min(histogram[i], cap);
  const auto getCount = [&](u32 level) {
    return std::min(histogram[level], cap) + excess / kVideoLevels;
  };
  u32 total = 0, reached = 0;
  for (u32 i = kBlack; i <= kWhite; ++i) total += getCount(i);
  std::ranges::fill(offsets_, 0.0f);
  for (u32 i = kBlack; i <= kWhite && total != 0; ++i) {
    reached += getCount(i);
    offsets_[i] = f32(reached) * (f32(kVideoLevels) / f32(total)) + f32(kBlack) - f32(i);
  }

  const f32 limit = LimitOffsets(histogram, std::max(0.0f, settings.amount));
  KeepMean(histogram, pixelCount, limit, settings);
  if (settings.strength == 1) return;
  for (u32 i = kBlack; i < kWhite; ++i) offsets_[i] *= settings.strength;
}

// The fewer levels are in use, the less the curve may do. Gives the greatest offset.
f32 ContrastCurveTracker::LimitOffsets(const u32* histogram, f32 amount) {
  const u32 threshold =
      TruncateTo<u32>(f32(*std::max_element(histogram, histogram + kLevels)) * 0.01f);
  const auto used =
      std::count_if(histogram, histogram + kLevels, [=](u32 count) { return count > threshold; });
  const f32 greatest = 0.15f * amount * 215 * 0.5f;
  const f32 part = f32(used) / (greatest * 3);
  const f32 limit = greatest * (part < 1 ? part : 1);

  f32 peak = 0;
  for (const f32 offset : offsets_) peak = std::max(peak, std::fabs(offset));
  const f32 scale = limit / peak;
  if (scale < 1) {
    for (f32& offset : offsets_) offset *= scale;
  }
  return limit;
}

// Takes away from the curve what would change the mean: all of it at the mean level, nothing at the
// ends.
void ContrastCurveTracker::KeepMean(const u32* histogram, u32 pixelCount, f32 limit,
                                    const Settings& settings) {
  const u32 wellUsed = TruncateTo<u32>(f32(pixelCount) * kWellUsed);
  f32 pixels = 0, meanOffset = 0, meanLevel = 0;
  for (u32 i = 0; i < kLevels; ++i) {
    if (histogram[i] <= wellUsed) continue;
    pixels += f32(histogram[i]);
    meanOffset += f32(histogram[i]) * offsets_[i];
    meanLevel += f32(histogram[i] * i);
  }
  if (pixels != 0) {
    meanOffset /= pixels;
    meanLevel /= pixels;
  }

  // Dark and bright levels that are in use must not leave the range.
  const u32 threshold =
      TruncateTo<u32>(f32(*std::max_element(histogram, histogram + kLevels)) * 0.01f);
  const f32 wanted = std::clamp(meanOffset, -0.5f * limit, 0.5f * limit);
  const i32 steps = i32(std::ceil(wanted));
  const i32 roomBelow =
      FindRoom(steps, [&](i32 i) { return histogram[kBlack + u32(i)] > threshold; });
  const i32 roomAbove = FindRoom(i32(std::ceil(-wanted)),
                                 [&](i32 i) { return histogram[kWhite - u32(i)] > threshold; });
  const u32 negligible = TruncateTo<u32>(f32(pixelCount) * 0.05f * 0.0625f);
  i32 roomForFew = 0;
  for (u32 sum = 0; negligible != 0 && roomForFew + 1 < steps && sum < negligible;) {
    sum += histogram[kBlack + u32(++roomForFew)];
  }
  const f32 shift = std::clamp(wanted, f32(-roomAbove), f32(std::max(roomBelow, roomForFew)));

  const u32 pivot = u32(std::floor(std::clamp(meanLevel, 21.0f, 234.0f) + 0.5f));
  f32 part = 0;
  const auto subtract = [&](u32 from, u32 to, f32 step) {
    for (u32 i = from; i < to; ++i, part += step) offsets_[i] -= part;
  };
  subtract(kBlack + 1, pivot, shift / (f32(pivot) - kBlack));
  subtract(pivot, kWhite, shift / (f32(pivot) - kWhite));

  if (!settings.fadesHighlights) return;
  const f32 step = 1 / f32(kWhite - pivot);
  f32 weight = 1;
  for (u32 i = pivot; i < kWhite; ++i, weight -= step) {
    if (offsets_[i] > 0) offsets_[i] *= weight;
  }
}

}  // namespace roz
