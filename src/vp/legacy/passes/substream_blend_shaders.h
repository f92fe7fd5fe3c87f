#pragma once

#include "vp/kernels/pass_interfaces.h"

namespace roz {

class SubstreamBlendShaderFilter : public SubstreamBlendPass {
 public:
  Result Blend(VideoDevice*, VideoResource* video, VideoResource* substream,
               const FloatRect& fromRect, FloatPoint to) override;
};

class SubstreamBlendCscShaderFilter : public SubstreamBlendCscPass {
 public:
  Result Blend(VideoDevice*, SurfacePlanes* to, SurfacePlanes* video, SurfacePlanes* substream,
               const SubstreamBlendRects&, u32 background, const ColorConversionMatrix&) override;
};

}  // namespace roz
