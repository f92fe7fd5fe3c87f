#pragma once

#include "core/resource/work_surface.h"
#include "vp/convert/yuv_layout_converter.h"

namespace roz {

// For families with shaders.
class ShaderYuvConverter : public YuvConverter {
 public:
  void ReleaseResources(VideoDevice*) override;
  Result Execute(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect& toRect,
                 const FloatRect& fromRect) override;

 private:
  WorkSurface weights_;
  bool hasWeights_ = false;
  YuvLayoutConverter helper_;
};

// For the others. They have a kernel for NV12 to YUY2.
class Nv12ToYuy2Converter : public YuvConverter {
 public:
  void ReleaseResources(VideoDevice*) override {}
  Result Execute(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect& toRect,
                 const FloatRect& fromRect) override;
};

}  // namespace roz
