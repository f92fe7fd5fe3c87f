#pragma once

#include "core/float_rect.h"
#include "shader/operations/shader_pass.h"

namespace roz {

// Moves chroma back to the edges of luma.
class ChromaCorrectorFilter : public RootObject {
 public:
  ChromaCorrectorFilter();

  void ReleaseResources(VideoDevice*) { pass_.Release(); }

  // Writes chroma only, from the left upper corner to the end of the rectangle.
  Result Execute(VideoDevice*, VideoResource* to, VideoResource* luma, VideoResource* chroma,
                 const FloatRect&);

 private:
  ShaderPass pass_;
};

}  // namespace roz
