#pragma once

#include "core/resource/work_surface.h"
#include "vp/convert/picture_converter.h"

namespace roz {

// The same with compute kernels, as far as there are any.
class KernelPictureConverter : public PictureConverter {
 public:
  void ReleaseResources(VideoDevice*) override;
  Result ScalePlane(VideoDevice*, SurfaceBase* to, SurfaceBase* from, const FloatRect& toRect,
                    const FloatRect& fromRect, const BlitParams&) override;
  Result ScaleToRgb(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect& toRect,
                    const FloatRect& fromRect, const BlitParams&) override;
  Result ConvertYuy2ToNv12(VideoDevice*, SurfaceBase* toLuma, SurfaceBase* toChroma,
                           SurfaceBase* yuy2, const FloatRect& toRect, const FloatRect& fromRect,
                           ConvertedLines, const BlitParams&) override;
  Result ConvertRgbToNv12(VideoDevice*, VideoResource* to, VideoResource* from,
                          const FloatRect& toRect, const FloatRect& fromRect,
                          const BlitParams&) override;

 private:
  Result ConvertUyvyToRgb(VideoDevice*, SurfaceBase* to, VideoResource* from,
                          const FloatRect& toRect, const FloatRect& fromRect,
                          const ColorConversionMatrix&, f32 gamma);

  WorkSurface reordered_;  // UYVY as YUY2
};

}  // namespace roz
