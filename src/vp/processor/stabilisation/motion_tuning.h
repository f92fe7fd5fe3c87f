#pragma once

#include "core/forward.h"
#include "platform/types.h"
#include "vp/processor/stabilisation/motion_costs.h"

namespace roz {

// Settings of the motion analysis, as tuning tools may change them. Distances are in pixels of a
// picture 1,920 wide unless something else is said.
struct MotionTuning {
  // Blocks.
  f32 minCostRange = 8196;
  f32 confidenceCap = 0;  // of blocks whose search ended at its limit

  // Models.
  f32 modelCount = 0;         // 0: the standard of the analysis
  f32 priorVariance = 0.01f;  // of blocks that belong together
  f32 outlierLimit = 4, outlierSigmas = 3;
  f32 minSupport = 0.003125f;  // part of the blocks
  f32 maxRefits = 0;           // 0: by the number of blocks
  f32 maxLabelPasses = 16;
  f32 mergeLimit = 2.5f;

  // What counts of them.
  f32 significantPercent = 2, inlierPercent = 80;
  f32 singleModelCheck = 1, motionLimit = 1;
  f32 minModelWeight = 0.01f;
  f32 combineModels = 1, excludeUnstable = 0, weightByModel = 1;
  f32 staticLimit = 0;      // 0: no picture stands still
  f32 analyzerLimit = 211;  // scene values from here on mean a cut

  // The smooth path.
  f32 pathDegree = 2, pathOutlierLimit = 0.05f, pathKeepFraction = 1, maxPathPasses = 813;
  f32 kernelWidths[4] = {8, 16, 16, 16};  // frames; scale, angle, x, y

  // The correction.
  f32 strengthRamp = 1, strengthUp = 0.05f, strengthDown = 0.05f, strengthBound = 0.25f;
  f32 fadeFrames = 30;
  f32 clampEnable = 1;
  f32 correctionLimits[5] = {0.1f, 0.1f, 1, 1, 0};  // the last one is a margin
  f32 debugWords = 0;

  // The analysis by histograms.
  f32 analysisPath = 2;  // 2: by peaks
  f32 peakRadius = 2, useMean = 0;
  f32 detectsShake = 0;  // the user's choice is the standard
  f32 shakeSmoothing = 0.1f, shakeGain = 0.5f, shakeScoreLow = 1, shakeScoreHigh = 12;
  f32 voteRadius = 2;

  // For whoever wants to know how long it takes.
  f32 timesReadBack = 0;  // slow ones are logged
  f32 collectsCosts = 0;
  MotionCosts* costs = nullptr;  // to be added to

  void Load(const VideoDevice&, u32 mode);  // of stabilisation
};

u32 GetMostRefits(const MotionTuning&, u32 blockCount);

}  // namespace roz
