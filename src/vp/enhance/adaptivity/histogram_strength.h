#pragma once

#include "shader/operations/shader_pass.h"

namespace roz {

// How strongly to add noise against false contours: as wanted, but less where the brightness of a
// picture already has gaps, as after stretching it.
class HistogramStrength {
 public:
  HistogramStrength();
  void Release();  // the history stays

  Result Update(VideoDevice*, SurfaceBase* luma, i32 strength);
  SurfaceBase* GetSurface() const { return strength_.GetPlane(); }  // where programs read it

 private:
  Result Prepare(VideoDevice*, const SurfaceBase& luma);
  Result AnalyzeOnGpu(VideoDevice*, i32 strength);
  Result AnalyzeOnCpu(VideoDevice*, i32 strength);

  u32 width_ = 0, height_ = 0;
  u32 pictureCount_ = 0;
  bool hadGaps_[4] = {};  // in the last analyses by the CPU
  u32 nextAnalysis_ = 0;

  WorkSurface histograms_[2], strength_, state_;
  ShaderPass histogramPass_, analysisPass_;
};

// The factor by which narrow peaks of a histogram of 256 lower the strength; above 1: there are
// none
f32 MeasureHistogramGaps(const u32 histogram[256]);

}  // namespace roz
