#pragma once

#include "shader/operations/shader_pass.h"

namespace roz {

// Smooths a surface in place, by way of a copy.
class TwoPassShaderFilter : public RootObject {
 public:
  TwoPassShaderFilter();

  void ReleaseResources(VideoDevice*);
  Result Execute(VideoDevice*, VideoResource*, u32 width, u32 height);

 private:
  ShaderPass firstPass_, secondPass_;
  WorkSurface copy_;
};

}  // namespace roz
