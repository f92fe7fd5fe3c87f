#pragma once

#include "vp/processor/passes/render_helper_filter.h"

namespace roz {

// For families with shaders.
class ShaderYuvConverter : public YuvConverter {
 public:
  void ReleaseResources(VideoDevice*) override;
  Result Execute(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect& toRect,
                 const FloatRect& fromRect) override;

 private:
  VideoResource* weights_ = nullptr;
  RenderHelperFilter helper_;
};

// For the others. They have a kernel for NV12 to YUY2.
class Nv12ToYuy2Converter : public YuvConverter {
 public:
  void ReleaseResources(VideoDevice*) override {}
  Result Execute(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect& toRect,
                 const FloatRect& fromRect) override;
};

}  // namespace roz
