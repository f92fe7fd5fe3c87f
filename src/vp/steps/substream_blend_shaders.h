#pragma once

#include "vp/steps/pass_interfaces.h"

namespace roz {

class SubstreamBlendShaderFilter : public SubstreamBlendPass {
 public:
  Result Blend(VideoDevice*, VideoResource* video, VideoResource* substream,
               const FloatRect& fromRect, const FloatRect& toRect) override;
};

class SubstreamBlendCscShaderFilter : public SubstreamBlendCscPass {
 public:
  Result Blend(VideoDevice*, SurfacePlanes* to, SurfacePlanes* video, SurfacePlanes* substream,
               const SubstreamBlendRects&, u32 background, const ColorConversionMatrix&) override;

  // The same with an exponent of the caller's in place of the user's.
  static Result Render(VideoDevice*, SurfacePlanes* to, SurfacePlanes* video,
                       SurfacePlanes* substream, const SubstreamBlendRects&, u32 background,
                       const ColorConversionMatrix&, f32 exponent);
};

}  // namespace roz
