#include "vp/processor/contrast/level_contrast_curve.h"

#include <algorithm>

#include "core/float_rect.h"

namespace roz {
namespace {

constexpr u32 kVideoBlack = 64, kVideoWhite = 940;
constexpr i32 kHighestLevel = 1023;

// The order of the limits doesn't matter.
template <typename T>
T ClampBetween(T value, T a, T b) {
  return std::clamp(value, std::min(a, b), std::max(a, b));
}

// One coordinate of a cubic Bezier curve, in whole numbers. The place goes from 0 to 1024.
class Bezier {
 public:
  Bezier(i32 begin, i32 second, i32 third, i32 end)
      : begin_(begin),
        a_(3 * (second - begin)),
        b_(3 * (third - second) - a_),
        c_(end - begin - a_ - b_) {}

  i32 At(i64 place) const {
    const i64 slope = ((b_ * place + 512) >> 10) + ((c_ * place * place + 524288) >> 20) + a_;
    return i32((slope * place + 512) >> 10) + begin_;
  }

 private:
  i32 begin_, a_, b_, c_;
};

i32 GetLowOutput(const LevelCurveParameters& p, i32 mean) {
  const i32(&x)[4] = p.means, (&y)[4] = p.lowOutputs;
  i32 output = mean < x[0] ? y[0] : y[3];
  for (u32 i = 0; i < 3; ++i) {
    if (mean < x[i] || mean >= x[i + 1]) continue;
    const i32 width = x[i + 1] - x[i];
    const i32 slope = ((width + 1) / 2 + (y[i + 1] - y[i]) * 2048) / width;
    output = y[i] + ((mean - x[i]) * slope + 1024) / 2048;
  }
  return ClampBetween(output, y[3], y[0]);
}

// Too few dark or bright pixels move a level slowly, too many quickly.
f32 GetStep(f32 wanted, f32 found) {
  return (wanted - found) / wanted * (wanted > found ? 0.5f : 2.0f);
}

void FollowCounts(const LevelCurveParameters& p, u32 area, const LevelTracker& tracker,
                  ContrastCurveState* state, KneeCurve* curve) {
  const f32 *const counts = state->levelCounts, *const levels = p.countedLevels;
  const f32 dark = 100 * (0.25f * counts[0] + 0.75f * counts[1]) / f32(area);
  const f32 bright = 100 * (0.75f * counts[2] + 0.25f * counts[3]) / f32(area);
  const f32 darkLevel = levels[1] + (levels[1] - levels[0]) * GetStep(p.darkPercent, dark);
  const f32 brightLevel = levels[2] - (levels[3] - levels[2]) * GetStep(p.brightPercent, bright);
  const u32 low = TruncateTo<u32>(4 * darkLevel);
  const u32 high = TruncateTo<u32>(4 * std::min(255.0f, brightLevel));
  curve->lowTarget = i32(
      tracker.Track(p.tracksLow ? ClampBetween(low, state->filteredLow, p.darkBound) : kVideoBlack,
                    &state->lowTargetState));
  curve->highTarget = i32(tracker.Track(
      p.tracksHigh ? ClampBetween(high, state->filteredHigh, p.brightBound) : kVideoWhite,
      &state->highTargetState));
  if (!p.bendsEnds) return;

  constexpr i32 kBright = 768;
  curve->lowOffset = ((20480 - 40 * i32(std::min(state->filteredMean, 512u))) >> 9) +
                     ((6144 - 24 * std::min(curve->lowTarget, 256)) >> 8);
  const i32 above = i32(state->filteredHigh) - kBright;
  const i32 targetAbove = ClampBetween(curve->highTarget - kBright, above, 0);
  curve->highOffset = above != 0 ? 128 * targetAbove / above : 0;
}

}  // namespace

u32 KneeCurve::Draw(u32 (&curve)[1024], bool reachesEnds) const {
  const i32 kneeLow = ClampBetween(low + (lowTarget - low) * kneeLowPercent / 100, low, high);
  const i32 kneeHigh =
      ClampBetween(high - (high - highTarget + 64) * kneeHighPercent / 100, low, high);
  const Bezier x(low, kneeLow, kneeHigh, high);
  const Bezier y(outputLow, outputLow + lowOffset, outputHigh - highOffset, outputHigh);

  constexpr i32 kStep = 32;
  i32 last = 0;
  for (i32 level = 0; level <= kHighestLevel + 1; level += kStep) {
    i32 index = std::min(level, kHighestLevel), value;
    if (level < low) {
      value = reachesEnds ? outputLow * level / low : outputLow;
    } else if (level < high) {
      const i32 place = 1024 * (level - low) / (high - low);
      index = std::clamp(x.At(place), 0, kHighestLevel);
      if (x.At(place) < last) continue;
      value = std::min(y.At(place), outputHigh);
    } else {
      value = outputHigh;
      if (reachesEnds && high < kHighestLevel) {
        value += (index - high) * (kHighestLevel - outputHigh) / (kHighestLevel - high);
      }
    }
    curve[index] = u32(std::max(value, 0));
    const i32 from = i32(curve[last]);
    const i32 slope = index != last ? (i32(curve[index]) - from) * 1024 / (index - last) : 0;
    for (i32 i = 1; i < index - last; ++i) {
      curve[last + i] = u32(std::clamp(((i * slope + 512) >> 10) + from, 0, kHighestLevel));
    }
    last = index;
  }
  return GetCurveSlope(curve, u32(kneeLow), u32(std::max(kneeLow, kneeHigh)));
}

u32 ComputeLevelCurve(const ContrastParameters& parameters, const LevelCurveParameters& p,
                      const LevelStatistics& statistics, ContrastCurveState* state) {
  constexpr u32 kSteadyWeight = 32;
  const u32 low = p.tracksLow ? std::min(p.mostLow, statistics.lowest) : kVideoBlack;
  const u32 high = p.tracksHigh ? std::max(p.leastHigh, statistics.highest) : kVideoWhite;
  state->sceneValue =
      DetectSceneChange(i32(statistics.mean * 32), i32(statistics.deviation * 32), state);
  const LevelTracker tracker = {parameters.filterLength,
                                std::max(state->sceneValue, kSteadyWeight)};
  state->filteredLow = tracker.Track(low, &state->lowState);
  state->filteredHigh = tracker.Track(high, &state->highState);
  state->filteredMean = tracker.Track(statistics.mean, &state->meanState);

  KneeCurve curve = {.low = i32(state->filteredLow),
                     .high = i32(state->filteredHigh),
                     .lowTarget = i32(state->filteredLow),
                     .highTarget = i32(state->filteredHigh),
                     .outputLow = i32(parameters.outputLow),
                     .outputHigh = i32(parameters.outputHigh),
                     .kneeLowPercent = p.kneeLowPercent,
                     .kneeHighPercent = p.kneeHighPercent};
  if (p.followsCounts) {
    FollowCounts(p, statistics.area, tracker, state, &curve);
    curve.low = i32(ClampBetween(state->filteredLow, p.mostLow, kVideoBlack));
    curve.high = i32(ClampBetween(state->filteredHigh, p.leastHigh, kVideoWhite));
  }
  if (p.tracksLow) {
    const i32 mean = i32(state->filteredMean);
    curve.outputLow = std::max(curve.outputLow, GetLowOutput(p, mean));
    const i32 shift = mean <= 240 ? (mean - 238) / 4 : (mean - 235) / 10;
    curve.kneeLowPercent = std::max(0, curve.kneeLowPercent + shift);
  }

  if (p.isEnabled) {
    state->gain = curve.Draw(state->curve, p.followsCounts);
  } else {
    state->gain = kUnityGain;
  }
  return parameters.GetReportedGain(state->gain);
}

}  // namespace roz
