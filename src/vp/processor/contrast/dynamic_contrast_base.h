#pragma once

#include <span>

#include "core/forward.h"
#include "core/root_object.h"

// Luma curves that use the range of brightness better, out of what the last pictures showed. Levels
// go from 0 to 1023.
namespace roz {

// What persists from one picture to the next. The device keeps one, copied whole, so that a new
// filter goes on where the last one stopped; 11,400 bytes.
struct ContrastCurveState {
  u32 curve[1024] = {};    // for each level, the one to show
  u32 binState[256] = {};  // smoothed mapping of each bin
  u32 secondCurve[1024] = {};
  u32 filteredLow = 0, filteredHigh = 0, sceneValue = 0, filteredMean = 0;

  // Smoothed levels, in parts of 1024.
  u32 lowState = 0, highState = 0;
  u32 lowTargetState = 0, highTargetState = 0, meanState = 0;
  u32 gain = 0;  // slope of the curve; 2048 is 1

  // Means of the last picture and the one before, then their deviations.
  u32 sceneHistory[4] = {};
  f32 workingHistogram[256] = {};
  bool sceneHistoryValid = false;
  struct Statistics {
    u32 min = 0, max = 0;
    f64a mean = 0, deviation = 0;
    f64a scaledSquares = 0, scaledSum = 0;
  } statistics;
  f32 levelCounts[4] = {}, inputHistogram[256] = {};
};

// Where the points of a curve stand within the bins of the histogram.
enum class CurveKnot : u8 { Start, Middle, End };

enum class HistogramFilter : u8 { Smooth, Clip };

inline constexpr u32 kUnityGain = 2048;

struct ContrastParameters {
  explicit ContrastParameters(u32 bins);

  u32 GetReportedGain(u32 gain) const;  // this one, or the fixed one

  u32 filterLength = 128;  // pictures over which all is smoothed; 1: not at all
  u32 outputLow = 0, outputHigh = 1020;
  bool reportsGain = true;
  u32 fixedGain = 2048;  // to report in its place

  // The histogram: no bin counts for more than a share of all pixels; the rest of it goes to
  // others.
  HistogramFilter histogramFilter = HistogramFilter::Clip;
  f32 clipFraction, clipPercentage = 100;
  u32 spreadLowBin, spreadHighBin;
  u32 regionLowBin, regionHighBin;  // where the curve may leave the straight line

  // The curve, between the straight line and an even use of all levels.
  CurveKnot knot = CurveKnot::End;
  f32 strength = 1, identityBlend = 0.35f;
  f32 band = 0.05f;  // greatest distance from the line, as a part of all levels
  bool blendsWithIdentity = true;
  bool hasSecondCurve = false, smoothsBins = true, reshapesDark = false;
  f32 darkTable[100];  // limits what blendsWithIdentity doesn't
};

// One picture's histogram, with a count for each bin. Answers the gain to report; 2048 is 1.
u32 ComputeHistogramCurve(const ContrastParameters&, std::span<const f32> histogram, u32 pixelCount,
                          ContrastCurveState*);

// Follows a level from picture to picture; at a cut it jumps there.
struct LevelTracker {
  u32 filterLength = 1, sceneWeight = 1024;
  u32 Track(u32 level, u32* state) const;
};

// Between two levels; kUnityGain for the same one, and never far from it.
u32 GetCurveSlope(const u32* curve, u32 low, u32 high);

// What a curve makes of a level of 8 bits, 0 to 1.
f32 GetShownLevel(const u32 (&curve)[1024], u32 level);

// 1024 when mean and deviation, both times 32, fit neither of the last two pictures, else 0.
u32 DetectSceneChange(i32 mean, i32 deviation, ContrastCurveState*);

void ClipHistogram(const ContrastParameters&, std::span<const f32> histogram, u32 pixelCount,
                   f32* out);
void ComputeHistogramMoments(std::span<const f32> histogram, u32 pixelCount, u32* mean,
                             u32* deviation);

// A Bezier curve with three control points as a table over x from 0 to `range`.
void FillQuadraticBezierTable(std::span<f32> table, const f32 (&x)[3], const f32 (&y)[3],
                              f32 range);

// What contrast filters have in common.
class DynamicContrastBase : public RootObject {
 public:
  virtual void ReleaseResources(VideoDevice*) = 0;

  u32 frameCount = 0;  // since the filter began anew
  ContrastCurveState state;

 protected:
  explicit DynamicContrastBase(u32 bins) : parameters_(bins) {}

  ContrastParameters parameters_;
};

}  // namespace roz
