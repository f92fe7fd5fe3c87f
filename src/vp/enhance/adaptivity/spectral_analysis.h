#pragma once

#include "shader/operations/shader_pass.h"

namespace roz {

// Measures which frequencies the luma of a picture has, in a window of 256 by 256.
class SpectralAnalysis {
 public:
  SpectralAnalysis();
  void Release(VideoDevice*);

  // The GPU may still be at work on this picture, so the answer is the spectrum of the one before:
  // 128 values from the lowest frequency on. Null for the first.
  Result Measure(VideoDevice*, SurfaceBase* luma, const FloatRect&, const f32** previous);

 private:
  Result Prepare(VideoDevice*);

  WorkSurface table_, samples_, transformed_;
  WorkSurface spectra_[2];  // stay locked for the CPU
  u32 next_ = 0;
  bool isReady_ = false, hasPrevious_ = false;
  ShaderPass samplePass_, transformPass_, sumPass_;
};

}  // namespace roz
