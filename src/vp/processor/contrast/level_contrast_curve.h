#pragma once

#include "vp/processor/contrast/dynamic_contrast_base.h"

// Luma curves out of a few numbers on each picture: a bend between its darkest and its brightest
// level.
namespace roz {

// Of one picture; levels are 4 times those of 8 bits.
struct LevelStatistics {
  u32 lowest = 0, highest = 0;
  u32 mean = 0, deviation = 0;
  u32 area = 0;  // pixels
};

struct LevelCurveParameters {
  bool isEnabled = true;                     // else the curve stays
  bool tracksLow = true, tracksHigh = true;  // else the limits of video
  u32 mostLow = 96, leastHigh = 812;         // where the range may begin and end at the latest
  i32 kneeLowPercent = 55, kneeHighPercent = 75;

  // The darker the picture, the higher its lowest output.
  i32 means[4] = {0, 250, 550, 780}, lowOutputs[4] = {64, 44, 14, 6};

  // The knees may also follow how many pixels are dark and bright: ContrastCurveState's counts of
  // those up to the first two levels of 8 bits and from the last two on.
  bool followsCounts = false;
  f32 countedLevels[4] = {16, 32, 220, 235};
  f32 darkPercent = 0, brightPercent = 0;  // wanted
  u32 darkBound = 400, brightBound = 720;
  bool bendsEnds = false;
};

// Answers the gain to report, as ComputeHistogramCurve.
u32 ComputeLevelCurve(const ContrastParameters&, const LevelCurveParameters&,
                      const LevelStatistics&, ContrastCurveState*);

// A curve from (low, outputLow) to (high, outputHigh); in between it is drawn to the knees.
struct KneeCurve {
  i32 low = 0, high = 0;
  i32 lowTarget = 0, highTarget = 0;  // towards which the knees move
  i32 outputLow = 0, outputHigh = 0;
  i32 kneeLowPercent = 0, kneeHighPercent = 0;
  i32 lowOffset = 0, highOffset = 0;  // of the outputs at the knees

  // Answers the slope between the knees; 2048 is 1. `reachesEnds`: below and above the range, too,
  // the output goes on to the end.
  u32 Draw(u32 (&curve)[1024], bool reachesEnds) const;
};

}  // namespace roz
