#pragma once

#include "core/float_rect.h"
#include "shader/operations/shader_pass.h"

namespace roz {

// How much noise to add, and where programs read it.
struct ContourNoise {
  SurfaceBase* table = nullptr;
  i32 strength = 0;
  u32 options = 0;  // two bytes, for whoever tunes it
};

// Hides false contours in the chroma, where that is smooth.
class HaNoiseSecondPlaneStage {
 public:
  HaNoiseSecondPlaneStage();
  void Release();

  // The rectangle, in pixels of the picture, stays in its place.
  Result Process(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect&,
                 const ContourNoise&);

 private:
  Result Prepare(VideoDevice*, const SurfaceBase& chroma);

  u32 width_ = 0, height_ = 0;  // of the chroma, in bytes and rows
  u32 mapPitch_ = 0;
  WorkSurface map_;  // of blocks of four by four bytes
  ShaderPass mapPass_, outputPass_;
};

}  // namespace roz
