#include "vp/processor/contrast/dynamic_contrast_base.h"

#include <algorithm>
#include <cmath>
#include <cstdlib>

#include "core/float_rect.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "platform/rounding.h"

namespace roz {
namespace {

constexpr u32 kLevels = 1024, kHighestLevel = kLevels - 1, kMostBins = 256;
constexpr u32 kCut = 1024;  // of a scene

// The outermost levels that a hundredth of all pixels has.
void FindUsedRange(std::span<const f32> histogram, u32 pixelCount, u32* low, u32* high) {
  const u32 step = kLevels / u32(histogram.size());
  const f32 threshold = f32(pixelCount / 100);
  const auto isUsed = [=](f32 count) { return count > threshold; };
  const auto first = std::ranges::find_if(histogram, isUsed);
  *low = first != histogram.end() ? step * u32(first - histogram.begin()) : 0;
  *high = kHighestLevel;
  for (u32 bin = u32(histogram.size()) - 1; bin > 0; --bin) {
    if (!isUsed(histogram[bin])) continue;
    *high = step * bin;
    break;
  }
}

struct HistogramCurve {
  u32* curve;
  u32* binState;   // null: nothing is smoothed
  bool isPrimary;  // limited in how far it leaves the line
};

class HistogramCurveBuilder {
 public:
  HistogramCurveBuilder(const ContrastParameters& parameters, std::span<const f32> histogram,
                        u32 pixelCount, u32 sceneWeight)
      : p_(parameters),
        histogram_(histogram),
        bins_(u32(histogram.size())),
        range_(f32(p_.outputHigh - p_.outputLow)),
        cap_(f32(pixelCount) / 100 * p_.clipPercentage),
        sceneWeight_(sceneWeight) {
    if (p_.outputHigh <= p_.outputLow) ROZ_LOG(kLogContrast);
  }

  void Build(const HistogramCurve& out) const {
    u32 mapping[kMostBins];
    MapBins(out, mapping);
    DrawCurve(out, mapping);
    const bool isDarkRaised = out.curve[64] > p_.outputLow + 64;
    if (out.isPrimary && !p_.blendsWithIdentity && p_.reshapesDark && isDarkRaised) {
      ReshapeDark(out.curve);
    }
  }

 private:
  // How far a bin moves away from the line when all levels are used alike.
  f32 Displace(f32 distance, bool isPrimary) const {
    if (p_.blendsWithIdentity) return distance;
    if (!isPrimary) return distance * p_.strength;
    const u32 last = u32(std::size(p_.darkTable)) - 1;
    const u32 entry = std::min(TruncateTo<u32>(100 * std::abs(distance)), last);
    const f32 limited = p_.darkTable[entry] * p_.strength;
    return distance < 0 ? -limited : limited;
  }

  void MapBins(const HistogramCurve& out, u32* mapping) const {
    const f32 bins = f32(bins_), low = f32(p_.regionLowBin), high = f32(p_.regionHighBin);
    f32 sum = 0, reached = 0, previous = 0;
    for (u32 i = p_.regionLowBin; i < p_.regionHighBin; ++i) sum += std::min(histogram_[i], cap_);
    for (u32 i = 0; i < bins_; ++i) {
      f32 place = i < p_.regionLowBin ? low / bins : high / bins;
      if (i >= p_.regionLowBin && i < p_.regionHighBin) {
        const f32 line = f32(i) / bins;
        const f32 distance =
            sum != 0 ? (high - low) / bins * (reached / sum) + low / bins - line : 0;
        reached += std::min(histogram_[i], cap_);
        place = (f32(i) - low) / bins + low / bins + Displace(distance, out.isPrimary);
      }
      if (!p_.blendsWithIdentity && previous > place) place = previous + 2 / range_;
      previous = place;
      const f32 level = std::clamp(place, 0.0f, 1.0f) * range_ + f32(p_.outputLow);
      mapping[i] = TruncateTo<u32>(level);
      if (!p_.smoothsBins || out.binState == nullptr) continue;
      const u32 length = p_.filterLength;
      const u32 smoothed = (length / 2 + (length - 1) * out.binState[i] + mapping[i]) / length;
      mapping[i] = (smoothed * (1024 - sceneWeight_) + 512 + mapping[i] * sceneWeight_) >> 10;
      out.binState[i] = mapping[i];
    }
  }

  // Straight from point to point. The last one ends the last line: its level is kept from there on
  // as the line began.
  void DrawCurve(const HistogramCurve& out, const u32* mapping) const {
    const u32 step = kLevels / bins_;
    u32 next = p_.knot == CurveKnot::Start ? 0 : p_.knot == CurveKnot::Middle ? step / 2 : step - 1;
    u32 lineStart = 0;
    f32 from = f32(mapping[0]), slope = 0;
    for (u32 entry = 0; entry < kLevels; ++entry) {
      const u32 bin = entry / step;
      if (entry == next && bin < bins_ - 1) {
        next = (bin + 2) * step - (bin + 1) * step / bins_ - 1;
        from = f32(mapping[bin]);
        slope = (f32(mapping[bin + 1]) - from) / f32(next - entry);
        lineStart = entry;
      } else if (entry == next) {
        slope = 0;
      }
      const f32 level = Blend(entry, from + f32(entry - lineStart) * slope, out.isPrimary);
      out.curve[entry] = std::min(TruncateTo<u32>(level), kHighestLevel);
    }
  }

  f32 Blend(u32 entry, f32 mapped, bool isPrimary) const {
    if (!p_.blendsWithIdentity) return mapped;
    const f32 line = range_ * (f32(entry) / kLevels) + f32(p_.outputLow);
    if (!isPrimary) return mapped * p_.strength + (1 - p_.strength) * line;
    const u32 step = kLevels / bins_;
    const bool isInRegion = entry >= p_.regionLowBin * step && entry < p_.regionHighBin * step;
    const f32 share = isInRegion ? p_.identityBlend * p_.strength : 0;
    const f32 limit = p_.band * f32(kHighestLevel);
    return std::clamp((1 - share) * line + share * mapped, line - limit, line + limit);
  }

  void ReshapeDark(u32* curve) const {
    f32 bend[128];
    const f32 middle = 2 * (64.0f / f32(curve[64])) - 0.5f;
    FillQuadraticBezierTable(bend, {0, 0.5f, 1}, {0, middle, 1}, 1);
    for (u32 entry = 0; entry < std::size(bend); ++entry) {
      const f32 low = f32(p_.outputLow);
      curve[entry] = TruncateTo<u32>(
          std::clamp((f32(curve[entry]) - low) * bend[entry] + low, 0.0f, f32(kHighestLevel)));
    }
  }

  const ContrastParameters& p_;
  const std::span<const f32> histogram_;
  const u32 bins_;
  const f32 range_, cap_;
  const u32 sceneWeight_;
};

}  // namespace

ContrastParameters::ContrastParameters(u32 bins) {
  constexpr u32 kFewestBins = 32;
  if (bins < kFewestBins) ROZ_LOG(kLogContrast);
  const u32 unit = std::max(bins / kFewestBins, 1u);
  clipFraction = 0.05f / f32(unit);
  spreadLowBin = 8 * unit;
  spreadHighBin = 24 * unit;
  regionLowBin = 2 * unit;
  regionHighBin = 30 * unit;
  FillQuadraticBezierTable(darkTable, {0, 0, 0.2f}, {0, 0.1f, 0.1f}, 0.2f);
}

u32 ContrastParameters::GetReportedGain(u32 gain) const {
  if (reportsGain) return gain;
  return fixedGain != 0 ? fixedGain : kUnityGain;
}

u32 LevelTracker::Track(u32 level, u32* state) const {
  const u32 smoothed =
      ((filterLength - 1) * *state + DivideUp(filterLength, 2) + level * 1024) / filterLength;
  *state = (sceneWeight * level * 1024 + (1024 - sceneWeight) * smoothed + 512) >> 10;
  return (*state + 512) >> 10;
}

u32 GetCurveSlope(const u32* curve, u32 low, u32 high) {
  constexpr i32 kLowest = 1638, kHighest = 2457;
  if (low == high) return kUnityGain;
  const i32 rise = i32(curve[high]) - i32(curve[low]);
  return u32(std::clamp(rise * i32(kUnityGain) / (i32(high) - i32(low)), kLowest, kHighest));
}

f32 GetShownLevel(const u32 (&curve)[1024], u32 level) {
  const u32* const c = curve + 4 * level;
  const f32 sum = f32(c[1]) + f32(c[0]) + f32(c[2]) + f32(c[3]) + 2;
  return std::min(1.0f, (sum * 0.25f + 2) / 1020);
}

u32 ComputeHistogramCurve(const ContrastParameters& parameters, std::span<const f32> histogram,
                          u32 pixelCount, ContrastCurveState* state) {
  const std::span<const f32> working(state->workingHistogram, histogram.size());
  ClipHistogram(parameters, histogram, pixelCount, state->workingHistogram);
  u32 mean = 0, deviation = 0, low = 0, high = 0;
  ComputeHistogramMoments(working, pixelCount, &mean, &deviation);
  FindUsedRange(working, pixelCount, &low, &high);

  constexpr u32 kSteadyWeight = 8;
  state->sceneValue = DetectSceneChange(i32(mean * 32), i32(deviation * 32), state);
  const u32 sceneWeight = state->sceneValue == kCut ? kCut : kSteadyWeight;
  const LevelTracker tracker = {parameters.filterLength, sceneWeight};
  state->filteredLow = tracker.Track(low, &state->lowState);
  state->filteredHigh = tracker.Track(high, &state->highState);
  state->filteredMean = tracker.Track(mean, &state->meanState);

  const HistogramCurveBuilder builder(parameters, working, pixelCount, sceneWeight);
  builder.Build({state->curve, state->binState, true});
  if (parameters.hasSecondCurve) builder.Build({state->secondCurve, nullptr, false});

  state->gain = GetCurveSlope(state->curve, low, high);
  return parameters.GetReportedGain(state->gain);
}

u32 DetectSceneChange(i32 mean, i32 deviation, ContrastCurveState* state) {
  u32(&history)[4] = state->sceneHistory;
  if (!state->sceneHistoryValid) {
    history[0] = history[1] = u32(mean);
    history[2] = history[3] = u32(deviation);
    state->sceneHistoryValid = true;
    return kCut;
  }
  i32 leastChange = i32(kCut);
  for (u32 i = 0; i < 2; ++i) {
    const i32 distance = (std::abs(mean - i32(history[i])) * 18 +
                          std::abs(deviation - i32(history[2 + i])) * 8 - 10) /
                         32;
    leastChange = std::min(leastChange, std::max(i32(f32(distance) * 0.7f), 0));
  }
  history[1] = history[0];
  history[3] = history[2];
  history[0] = u32(mean);
  history[2] = u32(deviation);
  constexpr i32 kThreshold = 1000;
  return leastChange > kThreshold ? kCut : 0;
}

void ClipHistogram(const ContrastParameters& parameters, std::span<const f32> histogram,
                   u32 pixelCount, f32* out) {
  const u32 bins = u32(histogram.size());
  if (parameters.histogramFilter == HistogramFilter::Smooth) {
    const u32 window = std::max(bins / 8, 1u);
    for (u32 i = 0; i < bins; ++i) {
      f32 sum = 0;
      for (u32 j = i; j < std::min(i + window, bins); ++j) sum += histogram[j];
      out[i] = sum / f32(window);
    }
    return;
  }

  const f32 cap = f32(pixelCount) * parameters.clipFraction;
  f32 excess = 0;
  u32 first = 0, last = 0;  // bins that are clipped
  for (u32 i = 0; i < bins; ++i) {
    out[i] = std::clamp(histogram[i], 0.0f, cap);
    excess += histogram[i] - out[i];
    if (histogram[i] <= out[i]) continue;
    if (last == 0) first = i;
    last = i + 1;
  }
  const u32 from = std::min(first, parameters.spreadLowBin);
  const u32 to = std::min(std::max(last, parameters.spreadHighBin), bins);
  for (u32 i = from; i < to; ++i) out[i] += excess / f32(to - from);
}

void ComputeHistogramMoments(std::span<const f32> histogram, u32 pixelCount, u32* mean,
                             u32* deviation) {
  const u32 step = kLevels / u32(histogram.size());
  const auto average = [&](const auto& getValue) {
    f32 sum = 0;
    for (u32 i = 0; i < histogram.size(); ++i) sum += getValue(f32(i * step)) * histogram[i];
    return sum / f32(pixelCount);
  };
  const f32 center = average([](f32 level) { return level; });
  const f32 variance = average([=](f32 level) { return (level - center) * (level - center); });
  *mean = TruncateTo<u32>(center);
  *deviation = TruncateTo<u32>(f32(std::sqrt(f64(variance))));
}

void FillQuadraticBezierTable(std::span<f32> table, const f32 (&x)[3], const f32 (&y)[3],
                              f32 range) {
  const u32 count = u32(table.size());
  const f32 step = range / f32(count);
  const auto getPoint = [](const f32(&c)[3], f32 t) {
    const f32 first = (1 - t) * c[0] + t * c[1], second = (1 - t) * c[1] + t * c[2];
    return (1 - t) * first + t * second;
  };
  u32 last = 0;
  for (u32 i = 0; i <= count; ++i) {
    const f32 t = (f32(i) * step - x[0]) / (x[2] - x[0]);
    u32 index = TruncateTo<u32>(getPoint(x, t) / step);
    if (index < last) continue;
    index = std::min(index, count - 1);
    table[index] = std::min(getPoint(y, t), y[2]);
    if (index == last) continue;
    const f32 slope = (table[index] - table[last]) / f32(index - last);
    for (u32 j = last + 1; j < index; ++j) table[j] = table[last] + f32(j - last) * slope;
    last = index;
  }
}

}  // namespace roz
