#pragma once

#include "shader/operations/scaling_filter_weights.h"
#include "vp/steps/pass_interfaces.h"

namespace roz {

// From one layout of YUV to another, or to RGB, and scales on the way.
class YuvLayoutConverter : public YuvConverter {
 public:
  void ReleaseResources(VideoDevice*) override {}
  Result Execute(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect& toRect,
                 const FloatRect& fromRect) override;

 private:
  ScalingFilterState filter_;
};

}  // namespace roz
