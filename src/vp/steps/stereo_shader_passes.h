#pragma once

#include "vp/steps/pass_interfaces.h"

namespace roz {

class ComposeViewsShaderPass : public ComposeViewsPass {
 public:
  Result Compose(VideoDevice*, VideoResource* to, VideoResource* first, VideoResource* second,
                 const FloatRect& toRect, FloatPoint firstFrom, FloatPoint secondFrom,
                 u32 layout) override;
};

class AnaglyphShaderPass : public AnaglyphPass {
 public:
  Result Render(VideoDevice*, VideoResource* to, VideoResource* left, VideoResource* right,
                const FloatRect& toRect, const FloatRect& leftRect,
                const FloatRect& rightRect) override;
};

}  // namespace roz
