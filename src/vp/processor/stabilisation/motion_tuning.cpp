#include "vp/processor/stabilisation/motion_tuning.h"

#include <algorithm>

#include "core/float_rect.h"
#include "core/settings/pass_tuning.h"

namespace roz {
namespace {

struct Row {
  const char* name;
  f32 MotionTuning::*value;
};

constexpr Row kRows[] = {{ROZ_TWEAK("MotionMinCostRange"), &MotionTuning::minCostRange},
                         {ROZ_TWEAK("MotionConfidenceCap"), &MotionTuning::confidenceCap},
                         {ROZ_TWEAK("MotionModelCount"), &MotionTuning::modelCount},
                         {ROZ_TWEAK("MotionPriorVariance"), &MotionTuning::priorVariance},
                         {ROZ_TWEAK("MotionOutlierLimit"), &MotionTuning::outlierLimit},
                         {ROZ_TWEAK("MotionOutlierSigmas"), &MotionTuning::outlierSigmas},
                         {ROZ_TWEAK("MotionMinSupport"), &MotionTuning::minSupport},
                         {ROZ_TWEAK("MotionMaxRefits"), &MotionTuning::maxRefits},
                         {ROZ_TWEAK("MotionMaxLabelPasses"), &MotionTuning::maxLabelPasses},
                         {ROZ_TWEAK("MotionMergeLimit"), &MotionTuning::mergeLimit},
                         {ROZ_TWEAK("MotionSignificantPercent"), &MotionTuning::significantPercent},
                         {ROZ_TWEAK("MotionInlierPercent"), &MotionTuning::inlierPercent},
                         {ROZ_TWEAK("MotionSingleModelCheck"), &MotionTuning::singleModelCheck},
                         {ROZ_TWEAK("MotionLimit"), &MotionTuning::motionLimit},
                         {ROZ_TWEAK("MotionMinModelWeight"), &MotionTuning::minModelWeight},
                         {ROZ_TWEAK("MotionCombineModels"), &MotionTuning::combineModels},
                         {ROZ_TWEAK("MotionExcludeUnstable"), &MotionTuning::excludeUnstable},
                         {ROZ_TWEAK("MotionWeightByModel"), &MotionTuning::weightByModel},
                         {ROZ_TWEAK("MotionStaticLimit"), &MotionTuning::staticLimit},
                         {ROZ_TWEAK("MotionAnalyzerLimit"), &MotionTuning::analyzerLimit},
                         {ROZ_TWEAK("PathDegree"), &MotionTuning::pathDegree},
                         {ROZ_TWEAK("PathOutlierLimit"), &MotionTuning::pathOutlierLimit},
                         {ROZ_TWEAK("PathKeepFraction"), &MotionTuning::pathKeepFraction},
                         {ROZ_TWEAK("PathMaxPasses"), &MotionTuning::maxPathPasses},
                         {ROZ_TWEAK("CorrectionStrengthRamp"), &MotionTuning::strengthRamp},
                         {ROZ_TWEAK("CorrectionStrengthUp"), &MotionTuning::strengthUp},
                         {ROZ_TWEAK("CorrectionStrengthDown"), &MotionTuning::strengthDown},
                         {ROZ_TWEAK("CorrectionStrengthBound"), &MotionTuning::strengthBound},
                         {ROZ_TWEAK("CorrectionFadeFrames"), &MotionTuning::fadeFrames},
                         {ROZ_TWEAK("CorrectionClamp"), &MotionTuning::clampEnable},
                         {ROZ_TWEAK("CorrectionDebugWords"), &MotionTuning::debugWords},
                         {ROZ_TWEAK("HistogramPath"), &MotionTuning::analysisPath},
                         {ROZ_TWEAK("HistogramPeakRadius"), &MotionTuning::peakRadius},
                         {ROZ_TWEAK("HistogramUseMean"), &MotionTuning::useMean},
                         {ROZ_TWEAK("ShakeDetect"), &MotionTuning::detectsShake},
                         {ROZ_TWEAK("ShakeSmoothing"), &MotionTuning::shakeSmoothing},
                         {ROZ_TWEAK("ShakeGain"), &MotionTuning::shakeGain},
                         {ROZ_TWEAK("ShakeScoreLow"), &MotionTuning::shakeScoreLow},
                         {ROZ_TWEAK("ShakeScoreHigh"), &MotionTuning::shakeScoreHigh},
                         {ROZ_TWEAK("SearchVoteRadius"), &MotionTuning::voteRadius}};

}  // namespace

void MotionTuning::Load(const VideoDevice& device, u32 mode) {
  const bool isStrong = mode == 2 || mode == 3;
  const f32 width = mode == 2 ? 32.0f : mode == 3 ? 48.0f : 16.0f;
  std::fill_n(kernelWidths + 1, 3, width);
  correctionLimits[0] = correctionLimits[1] = isStrong ? 0.2f : 0.1f;
  correctionLimits[4] = mode == 2 ? 0.05f : mode == 3 ? 0.1f : 0;

  for (const Row& row : kRows) this->*row.value = Tune(device, row.name, this->*row.value);
  constexpr const char* kWidths[] = {ROZ_TWEAK("PathWidthScale"), ROZ_TWEAK("PathWidthAngle"),
                                     ROZ_TWEAK("PathWidthPlace"), ROZ_TWEAK("PathWidthPlace")};
  for (u32 i = 0; i < std::size(kWidths); ++i) {
    kernelWidths[i] = std::max(1.0f, Tune(device, kWidths[i], kernelWidths[i]));
  }
  constexpr const char* kLimits[] = {
      ROZ_TWEAK("CorrectionLimitScale"), ROZ_TWEAK("CorrectionLimitAngle"),
      ROZ_TWEAK("CorrectionLimitX"), ROZ_TWEAK("CorrectionLimitY"), ROZ_TWEAK("CorrectionMargin")};
  for (u32 i = 0; i < std::size(kLimits); ++i) {
    correctionLimits[i] = Tune(device, kLimits[i], correctionLimits[i]);
  }
}

// The larger the picture, the fewer passes over it.
u32 GetMostRefits(const MotionTuning& tuning, u32 blockCount) {
  if (tuning.maxRefits > 0) return TruncateTo<u32>(tuning.maxRefits);
  return blockCount != 0 ? TruncateTo<u32>(500 / (blockCount * 0.008)) : 0;
}

}  // namespace roz
