#pragma once

#include "core/float_rect.h"
#include "core/resource/work_surface.h"
#include "vp/processor/contrast/level_contrast_curve.h"

namespace roz {

// Adapts the contrast of NV12 with pixel shaders, by the range, the mean and the spread of its
// luma. What the GPU finds in a picture counts for the next one.
class DynamicContrastShaderFilter : public DynamicContrastBase {
 public:
  DynamicContrastShaderFilter();

  void ReleaseResources(VideoDevice*) override;

  // Arguments as for the other contrast filters. Unless enabled, the last curve stays.
  Result Run(VideoDevice*, VideoResource* to, VideoResource* measured, VideoResource* from,
             const FloatRect& fromRect, const FloatRect& measuredRect, FloatPoint, bool enable,
             bool gamma, f32 strength);

 private:
  // Of four by four elements of the level before.
  struct Level {
    WorkSurface extremes[2], sums[2];  // least and greatest; sums and sums of squares
  };

  Result CreateResources(VideoDevice*);
  Result MeasureLuma(VideoDevice*, SurfaceBase* luma);
  Result ReadStatistics(VideoDevice*, const Level&, u32 width, u32 height);
  void UpdateCurve(const VideoDevice&);
  Result UploadCurve(VideoDevice*);
  Result ApplyCurve(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect&,
                    FloatPoint);

  LevelCurveParameters levels_;
  FloatRect rect_;  // that is measured
  f32 chromaGain_ = kUnityGain;

  bool isCreated_ = false;
  Level pyramid_[3], history_[2];  // the latter in turns
  u32 turn_ = 0;
  WorkSurface curve_;
};

}  // namespace roz
