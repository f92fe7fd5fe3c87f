#pragma once

#include "vp/steps/pass_interfaces.h"

namespace roz {

// Each takes one plane of its resources, or packed pixels, and rectangles in elements of it.
Result LaunchProcAmpY(VideoDevice*, const f32 procAmp[4], VideoResource* to, VideoResource* from,
                      const FloatRect& toRect, const FloatRect& fromRect);
Result LaunchProcAmpUV(VideoDevice*, const f32 procAmp[4], VideoResource* to, VideoResource* from,
                       const FloatRect& toRect, const FloatRect& fromRect);
Result LaunchProcAmpYUY2(VideoDevice*, const f32 procAmp[4], VideoResource* to, VideoResource* from,
                         const FloatRect& toRect, const FloatRect& fromRect);

class ProcAmpOclPass : public ProcAmpPass {
 public:
  Result Apply(VideoDevice*, const f32 procAmp[4], VideoResource* to, VideoResource* from,
               const FloatRect& toRect, const FloatRect& fromRect) override;
};

}  // namespace roz
