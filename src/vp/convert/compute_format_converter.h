#pragma once

#include "core/resource/work_surface.h"
#include "vp/convert/bicubic_scaler.h"

namespace roz {

// The same with compute kernels, as far as there are any.
class ComputeFormatConverter : public BicubicScaler {
 public:
  void ReleaseResources(VideoDevice*) override;
  Result ScalePlane(VideoDevice*, SurfaceBase* to, SurfaceBase* from, const FloatRect& toRect,
                    const FloatRect& fromRect, const BlitParams&) override;
  Result ScaleToRgb(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect& toRect,
                    const FloatRect& fromRect, const BlitParams&) override;
  Result RenderSecondary(VideoDevice*, SurfaceBase* toLuma, SurfaceBase* toChroma,
                         SurfaceBase* yuy2, const FloatRect& toRect, const FloatRect& fromRect,
                         ConvertedLines, const BlitParams&) override;
  Result RunPcomStage(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect& toRect,
                      const FloatRect& fromRect, const BlitParams&) override;

 private:
  Result ConvertUyvyToRgb(VideoDevice*, SurfaceBase* to, VideoResource* from,
                          const FloatRect& toRect, const FloatRect& fromRect,
                          const ColorConversionMatrix&, f32 gamma);

  WorkSurface reordered_;  // UYVY as YUY2
};

}  // namespace roz
