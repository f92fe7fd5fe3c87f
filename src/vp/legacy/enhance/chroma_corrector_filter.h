#pragma once

#include "core/float_rect.h"
#include "vp/enhance/common/shader_pass.h"

namespace roz {

// Moves chroma back to the edges of luma.
class ChromaCorrectorFilter : public RootObject {
 public:
  ChromaCorrectorFilter();

  void ReleaseResources(VideoDevice*) { pass_.Release(); }

  // Writes chroma only.
  Result Execute(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect&);

 private:
  ShaderPass pass_;
};

}  // namespace roz
