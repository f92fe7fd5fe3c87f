#include "vp/processor/stabilisation/histogram_analyzer.h"

#include <algorithm>
#include <cmath>
#include <cstring>

#include "capability/featurestate/feature_state.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/float_rect.h"
#include "core/resource/video_resource.h"
#include "core/settings/pass_tuning.h"
#include "diagnostics/profile_scopes.h"

namespace roz {
namespace {

constexpr i32 kZero = 32;  // the bin of blocks that stand still

struct Peak {
  i32 row = kZero, column = kZero;
  bool isValid = false;

  i32 GetDistance(i32 i, i32 j) const {  // squared
    return (row - i) * (row - i) + (column - j) * (column - j);
  }
};

}  // namespace

CameraMotionAnalyzer::ReadOptions HistogramAnalyzer::GetReadOptions(f32 marginX, f32 marginY) {
  std::memset(histogram_, 0, sizeof histogram_);
  return {.capsConfidence = true,
          .leavesBorders = true,
          .marginX = marginX,
          .marginY = marginY,
          .histogram = histogram_};
}

// Nothing waits for the GPU.
u32 HistogramAnalyzer::GetLockFlags(const VideoDevice& device) const {
  return Tune(device, ROZ_TWEAK("MotionWaitsNot"), true) ? kLockNoWait | kLockNoFlush : 0;
}

u32 HistogramAnalyzer::GetDelay(const StabilizationParams& params) const {
  constexpr i32 kLast = StabilizationParams::kPictures - 1;
  return u32(std::clamp(std::min(params.centreIndex, kLast - params.delayFrames), 0, kLast));
}

// Each peak is a motion, and each block belongs to the nearest one.
MotionEstimate HistogramAnalyzer::EstimatePeakModels() {
  constexpr u32 kStandardModels = 4;
  const u32 wanted = TruncateTo<u32>(tuning_.modelCount);
  MotionEstimate motion;
  motion.modelCount = wanted != 0 ? std::min(wanted, kMotionModels) : kStandardModels;
  const i32 radius = std::clamp(TruncateTo<i32>(tuning_.peakRadius), 0, i32(kBins));

  Peak peaks[kMotionModels];
  for (u32 k = 0; k < motion.modelCount; ++k) {
    f32 best = 0;
    for (i32 i = 0; i < i32(kBins); ++i) {
      for (i32 j = 0; j < i32(kBins); ++j) {
        const f32 value = histogram_[i][j];
        if (!(value > best)) continue;
        const auto isNear = [&](const Peak& peak) {
          return peak.isValid && std::abs(peak.row - i) <= radius &&
                 std::abs(peak.column - j) <= radius;
        };
        bool isPeak = std::none_of(peaks, peaks + k, isNear);
        for (i32 a = std::max(i - radius, 0); a <= std::min(i + radius, i32(kBins) - 1); ++a) {
          for (i32 b = std::max(j - radius, 0); b <= std::min(j + radius, i32(kBins) - 1); ++b) {
            isPeak &= value >= histogram_[a][b];
          }
        }
        if (!isPeak) continue;
        best = value;
        peaks[k] = {i, j, true};
      }
    }
  }

  for (MotionBlock& block : blocks_) {
    const i32 i = std::clamp(block.vectorX, -32, 31) + kZero;
    const i32 j = std::clamp(block.vectorY, -32, 31) + kZero;
    u32 nearest = 0;
    for (u32 k = 1; k < motion.modelCount; ++k) {
      if (peaks[k].isValid && (!peaks[nearest].isValid ||
                               peaks[k].GetDistance(i, j) < peaks[nearest].GetDistance(i, j))) {
        nearest = k;
      }
    }
    block.label = 1u << nearest;
  }

  for (u32 k = 0; k < motion.modelCount; ++k) {
    const bool isStill = peaks[k].isValid && peaks[k].row == kZero && peaks[k].column == kZero;
    motion.models[k] = RefitModel(blocks_, 1u << k, width_, tuning_, &motion.totalWeight,
                                  [&](const ModelSums& sums) {
                                    SimilarityModel model;
                                    if (isStill || !(sums.w > 0)) return model;
                                    model.tx = (sums.u - sums.x) / sums.w;
                                    model.ty = (sums.v - sums.y) / sums.w;
                                    return model;
                                  });
  }
  return motion;
}

void HistogramAnalyzer::Analyze(VideoDevice* device, const Frame& frame,
                                StabilizationParams* params) {
  constexpr u32 kFilter = 40;
  constexpr f32 kByPeaks = 2;
  const FilterProfileScope scope(device, kFilter);
  if (tuning_.analysisPath != kByPeaks) {
    CameraMotionAnalyzer::Analyze(device, frame, params);
    return;
  }
  const MotionEstimate motion = EstimatePeakModels();
  path_.UpdateConservative(tuning_, DescribeFrame(frame, motion, *params), params);
  FeatureState* const user = device->shell->featureState.get();
  if (frame.reportsShake && path_.HasNewVerdict() && user != nullptr) {
    user->SetCameraShakeMotionStatus(device, path_.Shakes());
  }
}

}  // namespace roz
