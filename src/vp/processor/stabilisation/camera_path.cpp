/*
 * Turns each motion estimate into transforms that move the shown picture from its real place to a
 * smoothed one. Update and UpdateConservative both open a slot in frames_, store the merged models
 * there, pick a window of connected frames around the shown one and fit a weighted polynomial to
 * the motion summed over it. The result is blended with the real place by strength and fade,
 * limited, spread over the pictures and written to the params. Index 0 is the newest frame, so
 * AddFrame has to run before the new motion is stored.
 */
#include "vp/processor/stabilisation/camera_path.h"

#include <algorithm>
#include <bit>
#include <cmath>

#include "core/float_rect.h"

namespace roz {
namespace {

// Scale is kept as a difference from 1, which WriteTransforms adds back. The order matters: Limit
// treats all below kX differently from the shifts.
enum Value : u32 { kScale, kAngle, kX, kY };

constexpr f32 kTuningWidth = 1920;

bool IsSignificant(const MotionTuning& tuning, const MotionEstimate& motion, u32 model) {
  return motion.models[model].weight > motion.totalWeight * tuning.significantPercent / 100;
}

// Models that say nearly the same become one.
void MergeModels(const MotionTuning& tuning, MotionEstimate* motion) {
  const f32 limit = tuning.mergeLimit / kTuningWidth;
  if (!(limit > 0)) return;
  for (u32 i = 0; i < motion->modelCount; ++i) {
    for (u32 j = i + 1; j < motion->modelCount; ++j) {
      // The later model takes both in. The earlier one is left with weight 0 but keeps its values,
      // so modelCount and the indexes don't change.
      MotionModelResult &from = motion->models[i], &to = motion->models[j];
      const auto isNear = [&](f32 a, f32 b) { return std::fabs(a - b) <= limit; };
      if (from.isUnstable || to.isUnstable ||
          !std::equal(from.values, from.values + kMotionValues, to.values, isNear)) {
        continue;
      }
      // Weights 30 and 10 with values 0.010 and 0.014 give 0.011 with weight 40.
      const f32 weight = from.weight + to.weight;
      for (u32 value = 0; value < kMotionValues && weight > 0; ++value) {
        to.values[value] =
            (from.values[value] * from.weight + to.values[value] * to.weight) / weight;
      }
      to.weight = weight;
      from.weight = 0;
    }
  }
}

// Of a polynomial through weighted points
struct Moments {
  // A negative weight takes out a point that was added with that weight, so a new fit needs no new
  // sums. A weight of 0 mustn't come here, since it would lower count.
  void Add(f32 position, f32 path, f32 weight) {
    f32 power = weight;
    for (u32 k = 0; k < 5; ++k) {
      s[k] += power;
      if (k < 3) t[k] += power * path;
      power *= position;
    }
    count += weight > 0 ? 1 : -1;
  }

  f32 s[5] = {}, t[3] = {};
  i32 count = 0;
};

struct Polynomial {
  f32 At(f32 position) const { return a0 + a1 * position + a2 * position * position; }
  f32 a0 = 0, a1 = 0, a2 = 0;
};

f32 GetDeterminant(const f32 (&a)[3], const f32 (&b)[3], const f32 (&c)[3]) {
  return a[0] * (b[1] * c[2] - b[2] * c[1]) - b[0] * (a[1] * c[2] - a[2] * c[1]) +
         c[0] * (a[1] * b[2] - a[2] * b[1]);
}

// Least squares by Cramer's rule. Too few points or a determinant of 0 lead to the next lower
// degree: parabola, line, weighted mean, and 0 without any weight.
Polynomial FitPolynomial(const Moments& m, u32 degree) {
  const f32(&s)[5] = m.s;
  const f32 a[] = {s[0], s[1], s[2]}, b[] = {s[1], s[2], s[3]}, c[] = {s[2], s[3], s[4]};
  const f32 determinant = GetDeterminant(a, b, c);
  if (degree >= 2 && determinant != 0 && m.count >= 3) {
    return {GetDeterminant(m.t, b, c) / determinant, GetDeterminant(a, m.t, c) / determinant,
            GetDeterminant(a, b, m.t) / determinant};
  }
  // Points (0, 1) and (1, 3) of weight 1 make s 2, 1, 1 and t 4, 3. Then line is 1, a0 is 4 - 3 =
  // 1 and a1 is 6 - 4 = 2.
  const f32 line = s[2] * s[0] - s[1] * s[1];
  if (degree != 0 && line != 0 && m.count >= 2) {
    return {(m.t[0] * s[2] - m.t[1] * s[1]) / line, (m.t[1] * s[0] - m.t[0] * s[1]) / line, 0};
  }
  return {s[0] != 0 ? m.t[0] / s[0] : 0, 0, 0};
}

}  // namespace

// --- The newest frame

// It still has what the last one had.
void CameraPath::AddFrame() {
  length_ = std::min(length_ + 1, kFrames);
  std::move_backward(frames_, frames_ + length_ - 1, frames_ + length_);
}

// All models as one motion.
void CameraPath::CombineModels(const MotionTuning& tuning, const Frame& frame,
                               const MotionEstimate& motion) {
  Past& newest = frames_[0];
  Motion& combined = newest.models[0];
  bool isInvalid = f32(frame.sceneValue) >= tuning.analyzerLimit || frame.isReset;
  f32 sums[kMotionValues] = {}, weight = 0;
  significantModels_ = 0;
  for (u32 k = 0; k < motion.modelCount; ++k) {
    const MotionModelResult& model = motion.models[k];
    isInvalid |= tuning.excludeUnstable > 0 && model.isUnstable;
    if (!isInvalid && IsSignificant(tuning, motion, k)) significantModels_ |= 1 << k;
    weight += model.weight;
    for (u32 value = 0; value < kMotionValues; ++value) {
      sums[value] += model.values[value] * model.weight;
    }
  }
  u32 significant = u32(std::popcount(significantModels_));
  // Too much of the total weight follows no model. That counts as one more motion: with a single
  // model of weight 30 out of 100 and inlierPercent at 50, significant goes from 1 to 2, and
  // Update doesn't raise the strength for this frame.
  isShortOfInliers_ = significant != 0 && weight < motion.totalWeight * tuning.inlierPercent / 100;
  if (isShortOfInliers_) ++significant;

  const auto getMean = [&](u32 value) {
    return isInvalid || weight == 0 ? 0 : sums[value] / weight;
  };
  combined.values[kScale] = getMean(kScale);
  // A single significant model among several keeps its count of 1 only if a value reaches the
  // limit; otherwise the count becomes 0.
  if (tuning.singleModelCheck > 0 && significant == 1 && motion.modelCount > 1) {
    // The other values are still those of the last frame.
    const f32 limit = tuning.motionLimit / kTuningWidth;
    significant =
        std::ranges::any_of(combined.values, [=](f32 value) { return std::fabs(value) >= limit; });
  }
  for (u32 value = kAngle; value < kMotionValues; ++value) combined.values[value] = getMean(value);
  combined.weight = weight;
  combined.isValid = !isInvalid;
  newest.significantCount = significant;
}

// Each model keeps a slot of its own. An invalid one still has its weight, but its values are 0
// and it doesn't count as significant.
void CameraPath::KeepModels(const MotionTuning& tuning, const Frame& frame,
                            const MotionEstimate& motion) {
  Past& newest = frames_[0];
  newest.significantCount = 0;
  for (u32 k = 0; k < motion.modelCount; ++k) {
    const MotionModelResult& model = motion.models[k];
    Motion& kept = newest.models[k];
    kept = {.weight = model.weight};
    kept.isValid = !frame.isReset && f32(frame.sceneValue) < tuning.analyzerLimit &&
                   !(tuning.excludeUnstable > 0 && model.isUnstable);
    if (!kept.isValid) continue;
    std::ranges::copy(model.values, kept.values);
    if (IsSignificant(tuning, motion, k)) ++newest.significantCount;
  }
}

// Only what all significant models have in common, beside their mean.
void CameraPath::CombineCautiously(const MotionTuning& tuning, const Frame& frame,
                                   const MotionEstimate& motion) {
  constexpr f32 kNone = 10;
  Past& newest = frames_[0];
  Motion &common = newest.models[0], &mean = newest.models[1];
  f32 weight = 0;
  newest.significantCount = 0;
  for (u32 k = 0; k < motion.modelCount; ++k) {
    if (!IsSignificant(tuning, motion, k)) continue;
    ++newest.significantCount;
    weight += motion.models[k].weight;
  }
  for (u32 value = 0; value < kMotionValues; ++value) {
    f32 sum = 0, leastUp = kNone, leastDown = -kNone;
    for (u32 k = 0; k < motion.modelCount; ++k) {
      if (!IsSignificant(tuning, motion, k)) continue;
      const f32 moved = motion.models[k].values[value];
      sum += moved * motion.models[k].weight;
      if (moved >= 0) leastUp = std::min(leastUp, moved);
      if (moved < 0) leastDown = std::max(leastDown, moved);
    }
    const bool goesUp = leastUp != kNone, goesDown = leastDown != -kNone;
    // The smallest motion in a common direction is what all share: 0.004 and 0.006 share 0.004,
    // while -0.003 and 0.005 disagree and share 0. A motion of exactly 0 counts as upward and
    // breaks the agreement.
    newest.agrees[value] = !goesUp || (leastUp > 0 && !goesDown);
    const f32 shared = !newest.agrees[value] ? 0 : goesUp ? leastUp : goesDown ? leastDown : 0;
    mean.values[value] = weight > 0 ? sum / weight : 0;
    common.values[value] = tuning.useMean > 0 ? mean.values[value] : weight > 0 ? shared : 0;
  }
  common.weight = weight;
  common.isValid = f32(frame.sceneValue) < tuning.analyzerLimit && !frame.isReset;
}

// Static means that no valid model with weight has a value beyond the limit. The values then
// become exactly 0, so tiny errors don't add up in the path, and FitPathSegment gives the frame no
// weight.
void CameraPath::MarkStatic(const MotionTuning& tuning, u32 models) {
  const f32 limit = tuning.staticLimit / kTuningWidth;
  Past& newest = frames_[0];
  newest.isStatic = limit > 0;
  for (u32 m = 0; m < models; ++m) {
    const Motion& motion = newest.models[m];
    const bool moves =
        std::ranges::any_of(motion.values, [=](f32 value) { return std::fabs(value) > limit; });
    if (motion.isValid && motion.weight > 0 && moves) newest.isStatic = false;
  }
  for (u32 m = 0; m < models && newest.isStatic; ++m)
    std::ranges::fill(newest.models[m].values, 0.0f);
}

// The counter moves by one per frame, so the correction goes and returns softly: with fadeFrames
// at 30, 15 frames up from 0 give 0.5. The first frame after a reset has no predecessor and goes
// straight to 0 or 1.
f32 CameraPath::UpdateFade(const MotionTuning& tuning, bool fadesOut) {
  const f32 frames = std::max(tuning.fadeFrames, 1.0f);
  f32& counter = frames_[0].fadeCounter;
  if (length_ == 1 || frames == 1) {
    counter = fadesOut ? frames : 0;
  } else {
    counter = std::clamp(frames_[1].fadeCounter + (fadesOut ? 1.0f : -1.0f), 0.0f, frames);
  }
  return counter / frames;
}

// --- The path

// Frames around the shown one that belong together.
CameraPath::Window CameraPath::FindWindow(u32 model, u32 delay) const {
  if (length_ - 1 < delay) return {length_ - 1, length_};
  const auto isValid = [&](u32 frame) { return frames_[frame].models[model].isValid; };
  // The window is half open. It grows over valid frames only, so it doesn't cross a cut or reset,
  // and an invalid shown frame stays alone in it.
  Window window = {delay, delay + 1};
  while (window.start > 0 && isValid(window.start) && isValid(window.start - 1)) --window.start;
  while (isValid(delay) && window.end < length_ && isValid(window.end)) ++window.end;
  return window;
}

// The weight is exp(-(distance / width)^2), so 0.37 at a distance of one width. The table is
// filled again only when the delay or the widths change.
void CameraPath::BuildKernel(const MotionTuning& tuning, u32 delay) {
  if (kernelCentre_ == delay && std::ranges::equal(kernelWidths_, tuning.kernelWidths)) return;
  kernelCentre_ = delay;
  std::ranges::copy(tuning.kernelWidths, kernelWidths_);
  for (u32 frame = 0; frame < kFrames; ++frame) {
    for (u32 value = 0; value < kMotionValues; ++value) {
      const f64 distance = (f64(frame) - delay) / kernelWidths_[value];
      kernel_[frame][value] = f32(std::exp(-distance * distance));
    }
  }
}

CameraPath::Fit CameraPath::FitPathSegment(const MotionTuning& tuning, u32 model, u32 value,
                                           Window window, u32 position) const {
  f32 weights[kFrames] = {}, path[kFrames] = {};
  Moments moments;
  f32 place = 0;
  for (u32 i = window.start; i < window.end; ++i) {
    const Motion& motion = frames_[i].models[model];
    weights[i] = frames_[i].isStatic ? 0 : kernel_[i][value];
    if (tuning.weightByModel > 0) weights[i] *= motion.weight;
    // The place is stored before the frame's own motion is added, because that motion leads to the
    // next older frame: motions 1, 2, 3 give the path 0, 1, 3.
    path[i] = place;
    place += motion.values[value];
    if (weights[i] != 0) moments.Add(f32(i), path[i], weights[i]);
  }

  const PerfTimer timer;
  const u32 degree = TruncateTo<u32>(tuning.pathDegree);
  const f32 kept = tuning.pathKeepFraction * moments.s[0];
  Polynomial curve;
  f32 before, worst;
  u32 passes = 0;
  do {
    curve = FitPolynomial(moments, degree);
    worst = 0;
    u32 worstFrame = window.start;
    for (u32 i = window.start; i < window.end; ++i) {
      const f32 distance = std::fabs(curve.At(f32(i)) - path[i]);
      if (!(weights[i] > 0) || !(distance > worst)) continue;
      worst = distance;
      worstFrame = i;
    }
    // The worst point is taken out and the curve fitted again without it. The weight from before
    // the removal decides whether to go on, so one removal may take it below `kept`.
    before = moments.s[0];
    if (worst > tuning.pathOutlierLimit) {
      moments.Add(f32(worstFrame), path[worstFrame], -weights[worstFrame]);
      weights[worstFrame] = 0;
    }
    ++passes;
  } while (worst > tuning.pathOutlierLimit && kept < before &&
           passes < TruncateTo<u32>(tuning.maxPathPasses));
  if (tuning.costs != nullptr) {
    tuning.costs->pathFits.Add(timer, u64(window.end - window.start) * passes);
  }
  return {curve.At(f32(position)), path[position]};
}

// --- The correction

void CameraPath::UpdateStrength(const MotionTuning& tuning, f32* strength, bool isValid,
                                bool rises) const {
  // The value may run past 0 and 1 by strengthBound, and callers clamp it, so a short change
  // doesn't show. With a bound of 0.5 and strengthDown at 0.1, a fall from 1.5 leaves full
  // strength for five frames. An invalid frame drops it to 0 at once.
  if (tuning.strengthRamp <= 0) {
    *strength = 1;
  } else if (!isValid) {
    *strength = 0;
  } else {
    *strength = rises ? std::min(*strength + tuning.strengthUp, 1 + tuning.strengthBound)
                      : std::max(*strength - tuning.strengthDown, -tuning.strengthBound);
  }
}

// How far a picture may be moved from its place: as far as the pictures around it reach.
f32 CameraPath::Limit(const MotionTuning& tuning, const Frame& frame, u32 model, u32 value,
                      Window window, u32 position, f32 place, f32 actual) const {
  if (tuning.clampEnable <= 0) return place;
  const f32 limit = std::fabs(tuning.correctionLimits[value]);
  if (value < kX) return std::clamp(place, actual - limit, actual + limit);

  f32 low = 0, high = 0;
  if (window.start <= frame.delay && frame.delay < window.end) {
    const auto reach = [&](f32 sum) {
      low = std::min(low, sum);
      high = std::max(high, sum);
    };
    f32 sum = 0;
    // Towards newer frames the path runs backwards, so motions are subtracted; towards older ones
    // they are added, only as far as there are pictures.
    for (u32 i = position; i > window.start; --i) {
      reach(sum -= frames_[i - 1].models[model].values[value]);
    }
    sum = 0;
    for (u32 i = position; i < std::min(window.end, kPictures - 1); ++i) {
      reach(sum += frames_[i].models[model].values[value]);
    }
  }
  // With low -0.02, high 0.03, margin 0.01, limit 0.035 and zoom 0.9, border is 0.05, and the
  // place may lie from 0.08 below the real one to 0.085 above it.
  const f32 margin = tuning.correctionLimits[4], border = (1 - std::min(1.0f, frame.zoom)) * 0.5f;
  low = std::max(low - margin, -limit) - border + actual;
  high = std::min(high + margin, limit) + border + actual;
  return low <= high ? std::clamp(place, low, high) : actual;
}

// A correction is the picture's place on the path minus the wanted place. With motions 1, 2, 3
// from window.start 0 and a place of 1.5, pictures 0 to 3 get -1.5, -0.5, 1.5 and 4.5.
void CameraPath::CorrectPictures(u32 model, u32 value, Window window, f32 place) {
  f32 sum = 0;
  for (u32 picture = 0; picture < kPictures; ++picture) {
    if (picture > window.start && picture <= window.end) {
      sum += frames_[picture - 1].models[model].values[value];
    }
    corrections_[picture][value] = sum - place;
  }
}

// Pictures outside the window have no known relation to the shown one, so they get the zoom
// without rotation or shift.
void CameraPath::WriteTransforms(const Frame& frame, Window window,
                                 StabilizationParams* params) const {
  for (u32 picture = 0; picture < kPictures; ++picture) {
    auto& transform = params->transforms[picture];
    const f32* const correction = corrections_[picture];
    const bool isKnown = window.start <= picture && picture < window.end;
    const f32 scale = isKnown ? (correction[kScale] + 1) * frame.zoom : frame.zoom;
    const f32 angle = isKnown ? correction[kAngle] : 0;
    transform[0][0] = transform[1][1] = scale * std::cos(angle);
    transform[1][0] = scale * std::sin(angle);
    transform[0][1] = -transform[1][0];
    transform[0][3] = isKnown ? correction[kX] : 0;
    transform[1][3] = isKnown ? correction[kY] : 0;
    // CameraShakeFilter forgets a kept picture whose transform has 0 here, so a reset empties its
    // history.
    transform[3][3] = frame.isReset ? 0 : 1;
  }
  params->zoom = frame.zoom;
  params->centreIndex = i32(frame.delay);
}

// The models go into the new slot first, then a reset cuts the history down to that slot, and only
// then are windows and fade worked out from it. The estimate is copied because MergeModels changes
// it.
void CameraPath::Update(const MotionTuning& tuning, const Frame& frame,
                        StabilizationParams* params) {
  MotionEstimate motion = frame.motion;
  AddFrame();
  MergeModels(tuning, &motion);
  const bool combines = TruncateTo<i32>(tuning.combineModels) != 0;
  const u32 models = combines ? 1 : motion.modelCount;
  combines ? CombineModels(tuning, frame, motion) : KeepModels(tuning, frame, motion);
  if (frame.isReset) length_ = 1;
  BuildKernel(tuning, frame.delay);
  Window windows[kMotionModels];
  for (u32 m = 0; m < models; ++m) windows[m] = FindWindow(m, frame.delay);
  MarkStatic(tuning, models);
  const f32 fade = UpdateFade(tuning, frame.fadesOut);

  const u32 position = std::min(length_ - 1, frame.delay);
  const Past& shown = frames_[position];
  // The heaviest valid model of the shown frame leads; without a valid one it stays model 0.
  u32 best = 0;
  for (u32 m = 0; m < models && !combines; ++m) {
    const Motion &candidate = shown.models[m], &held = shown.models[best];
    if (candidate.isValid && candidate.weight > (held.isValid ? held.weight : 0)) best = m;
  }
  for (u32 value = 0; value < kMotionValues; ++value) {
    Fit fits[kMotionModels];
    f32 low = INFINITY, high = -INFINITY;
    for (u32 m = 0; m < models; ++m) {
      fits[m] = FitPathSegment(tuning, m, value, windows[m], position);
      f32& held = held_[m][value];
      // A static shown frame keeps the last smoothed place instead of taking the new fit.
      if (!shown.isStatic) held = fits[m].smoothed;
      fits[m].smoothed = held;
      if (!shown.models[m].isValid || !(shown.models[m].weight > tuning.minModelWeight)) continue;
      low = std::min(low, fits[m].actual - fits[m].smoothed);
      high = std::max(high, fits[m].actual - fits[m].smoothed);
    }
    const f32 actual = fits[best].actual;
    f32 target = fits[0].smoothed;
    // Each model asks for a correction of actual - smoothed, and the one nearest to 0 within their
    // range is taken: 0.004 and 0.009 give 0.004, -0.002 and 0.005 give 0. If no model had enough
    // weight, low is above high and nothing is corrected.
    if (!combines) target = low <= high ? actual - std::clamp(0.0f, low, high) : actual;

    // This runs once per frame, at the first value, so that all values use the same strength. A
    // valid static frame leaves it unchanged.
    if (value == kScale && !(shown.isStatic && shown.models[best].isValid)) {
      UpdateStrength(tuning, &strength_, shown.models[best].isValid, shown.significantCount == 1);
    }
    const f32 strength = std::clamp(strength_, 0.0f, 1.0f);
    // With actual 0.02, target 0.01, strength 0.5 and fade 0.2 this is 0.015 * 0.8 + 0.02 * 0.2 =
    // 0.016.
    const f32 wanted = ((1 - strength) * actual + strength * target) * (1 - fade) + actual * fade;
    const f32 place = Limit(tuning, frame, best, value, windows[best], position, wanted, actual);
    CorrectPictures(best, value, windows[best], place);
  }
  WriteTransforms(frame, windows[best], params);
  params->logoRequest = 0;
  params->topBorder = params->leftBorder = 0;
  params->hasBorders = 0;
  params->fade = 0;
  if (tuning.debugWords <= 0) return;

  // For the status overlay.
  const auto getLevel = [](f32 part, u32 steps) {
    return TruncateTo<u32>(std::clamp(part, 0.0f, 1.0f) * f32(steps));
  };
  // Strength takes bits 0 to 3 and fade 4 to 7; two models and the remaining weight follow from
  // bit 8. The word is stored as an f32 number, which is exact because it stays below 2^20.
  u32 word = getLevel(strength_, 15) | getLevel(fade, 15) << 4 | u32(isShortOfInliers_) << 19;
  f32 rest = motion.totalWeight;
  for (u32 m = 0; m < 2 && motion.totalWeight > 0; ++m) {
    rest -= motion.models[m].weight;
    word |= getLevel(motion.models[m].weight / motion.totalWeight, 7) << (8 + 4 * m);
    word |= u32(combines && (significantModels_ >> m & 1) != 0) << (11 + 4 * m);
  }
  if (motion.totalWeight > 0) word |= getLevel(rest / motion.totalWeight, 7) << 16;
  for (auto& transform : params->transforms) {
    transform[0][2] = f32(word);
    transform[1][2] = f32(u32(!shown.models[best].isValid) | u32(shown.isStatic) << 1);
  }
}

// The smooth path follows only the shared motion, while the real place is summed from the mean, so
// motion the models disagree on stays out of the smooth path. Each value has its own strength
// here.
void CameraPath::UpdateConservative(const MotionTuning& tuning, const Frame& frame,
                                    StabilizationParams* params) {
  constexpr u32 kCommon = 0, kMean = 1;
  MotionEstimate motion = frame.motion;
  AddFrame();
  const u32 position = std::min(length_ - 1, frame.delay);
  MergeModels(tuning, &motion);
  CombineCautiously(tuning, frame, motion);
  // The slot still carries the previous frame's flag, and a static frame would get no weight in
  // FitPathSegment.
  frames_[0].isStatic = false;
  if (frame.isReset) length_ = 1;
  BuildKernel(tuning, frame.delay);

  const auto isValid = [&](u32 i) { return frames_[i].models[kCommon].isValid; };
  // The window starts empty, and an invalid shown frame leaves it so: fit and real place are then
  // 0, and WriteTransforms gives each picture the zoom alone.
  Window window = {position, position};
  while (window.start > 0 && isValid(window.start) && isValid(window.start - 1)) --window.start;
  while (window.end < length_ && isValid(window.end)) ++window.end;
  window.end = std::min(window.end, length_);

  const Past& shown = frames_[position];
  f32 moved[kMotionValues];
  for (u32 value = 0; value < kMotionValues; ++value) {
    const f32 smoothed = FitPathSegment(tuning, kCommon, value, window, position).smoothed;
    f32 actual = 0;
    for (u32 i = window.start; i < position; ++i) actual += frames_[i].models[kMean].values[value];
    UpdateStrength(tuning, &strengths_[value], shown.models[kCommon].isValid, shown.agrees[value]);
    const f32 strength = std::clamp(strengths_[value], 0.0f, 1.0f);
    const f32 wanted =
        ((1 - strength) * actual + strength * smoothed) * (1 - frame.fade) + frame.fade * actual;
    const f32 place = Limit(tuning, frame, kMean, value, window, position, wanted, actual);
    CorrectPictures(kMean, value, window, place);
    moved[value] = place - actual;
  }
  // The applied shifts are collected until the tenth frame. DetectShake then sets the count back
  // to 0, and only then is logoRequest written.
  if (frame.detectsShake) {
    shakeX_[shakeCount_] = moved[kX];
    shakeY_[shakeCount_] = moved[kY];
    if (++shakeCount_ == kShakeFrames) {
      DetectShake(tuning);
      params->logoRequest = shakes_;
    }
  }
  WriteTransforms(frame, window, params);
  if (tuning.debugWords <= 0) return;

  u32 word = 0;
  for (u32 value = 0; value < kMotionValues; ++value) {
    word |= TruncateTo<u32>(std::clamp(strengths_[value], 0.0f, 1.0f) * 15) << (4 * value);
  }
  const bool isBad = !shown.models[kCommon].isValid;
  const u32 count = shown.significantCount;
  // Bit 0 is invalid or reset, 1 no significant model, 2 invalid in spite of some, 3 reset. From
  // bit 5 each significant model sets one bit, so three give 7 << 5; the fade starts at bit 16.
  const u32 state = u32(isBad || frame.isReset) | u32(count == 0) << 1 |
                    u32(isBad && count != 0 && !frame.isReset) << 2 | u32(frame.isReset) << 3 |
                    ((1u << count) - 1) << 5 |
                    TruncateTo<u32>(std::clamp(frame.fade, 0.0f, 1.0f) * 15) << 16;
  for (auto& transform : params->transforms) {
    transform[0][2] = f32(word);
    transform[1][2] = f32(state);
  }
}

// A shaking hand changes its direction often; a moving camera doesn't.
void CameraPath::DetectShake(const MotionTuning& tuning) {
  constexpr f64 kTooSmall = 0.00001;
  shakeCount_ = 0;
  f64 residual = 0, difference = 0;
  for (const f32* const moved : {shakeX_, shakeY_}) {
    f32 smoothed = moved[0], change = 0;
    for (u32 i = 1; i < kShakeFrames; ++i) {
      const f32 distance = moved[i] - smoothed;
      smoothed += tuning.shakeSmoothing * distance;
      // A high-pass filter: with a gain of 0.5, a single jump by 1 gives 0.5, then 0.25, then
      // 0.125.
      change = (moved[i] - moved[i - 1] + change) * tuning.shakeGain;
      residual += f64(distance) * distance;
      difference += f64(change) * change;
    }
  }
  // A nearly still picture would divide by almost 0, so it scores 0 instead.
  const f64 score = difference > kTooSmall ? residual / difference : 0;
  shakes_ = tuning.shakeScoreLow < score && score < tuning.shakeScoreHigh;
}

}  // namespace roz
