#pragma once

#include "core/resource/work_surface.h"
#include "vp/steps/pass_interfaces.h"

namespace roz {

class ProcAmpShaderPass : public ProcAmpPass {
 public:
  void ReleaseResources(VideoDevice*) override {
    intermediate_.Release();
    reordered_.Release();
  }
  Result Apply(VideoDevice*, const f32 procAmp[4], VideoResource* to, VideoResource* from,
               const FloatRect& toRect, const FloatRect& fromRect) override;

  // One plane, of luma or chroma, and packed pixels, which keep their size. Where the order of
  // luma and chroma changes, each two neighbouring elements are swapped before.
  static Result RenderLuma(VideoDevice*, const f32 procAmp[4], SurfaceBase* to, SurfaceBase* from,
                           const FloatRect& toRect, const FloatRect& fromRect);
  static Result RenderChroma(VideoDevice*, const f32 procAmp[4], SurfaceBase* to, SurfaceBase* from,
                             const FloatRect& toRect, const FloatRect& fromRect);
  static Result RenderYuy2(VideoDevice*, const f32 procAmp[4], SurfaceBase* to, SurfaceBase* from,
                           const FloatRect& toRect, const FloatRect& fromRect,
                           bool swapsElements = false);

 private:
  Result RenderPacked(VideoDevice*, const f32 procAmp[4], SurfaceBase* to, SurfaceBase* from,
                      const FloatRect& toRect, const FloatRect& fromRect);
  Result ApplyToPacked(VideoDevice*, const f32 procAmp[4], VideoResource* to, VideoResource* from,
                       const FloatRect& toRect, const FloatRect& fromRect);

  WorkSurface intermediate_;  // for packed pictures that change their size
  WorkSurface reordered_;     // UYVY in the order of YUY2
};

}  // namespace roz
