/*
 * Holds curves, histograms and scene values as plain data without pointers, so a copy shares
 * nothing with its source.
 */
#pragma once

#include "platform/types.h"

namespace roz {

// The device keeps one, copied whole; 11,400 bytes.
struct ContrastCurveState {
  u32 curve[1024] = {}, binState[256] = {}, secondCurve[1024] = {}, filteredLow = 0,
      filteredHigh = 0, sceneValue = 0, filteredMean = 0, lowState = 0, highState = 0;
  u32 lowTargetState = 0, highTargetState = 0, meanState = 0, word0 = 0, word1 = 0, gain = 0,
      sceneHistory[4] = {};
  f32 workingHistogram[256] = {};
  bool sceneHistoryValid = false;
  struct Statistics {
    u32 min = 0, max = 0;
    f64a mean = 0, deviation = 0;
    u32 pixels = 0;
    f64a scaledSquares = 0, scaledSum = 0;
  } statistics;
  f32 levelCounts[4] = {}, inputHistogram[256] = {};
};

// The sum is 9,280 bytes of u32, 1,024 of floats, 8 for the flag with padding, 48 for Statistics
// and 1,040 of floats. A new or reordered member can change it.
static_assert(sizeof(ContrastCurveState) == 11400);

}  // namespace roz
