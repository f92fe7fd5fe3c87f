#pragma once

#include "shader/operations/shader_pass.h"

namespace roz {

struct StabilizationParams;

// Takes out noise by following the motion of the picture: each luma sample is mixed with what was
// at its place in the picture before.
class TemporalDenoiseFilter : public RootObject {
 public:
  TemporalDenoiseFilter();

  void ReleaseResources(VideoDevice*);
  void Reset() { hasHistory_ = false; }  // forgets the picture before

  // Writes luma only. The motion must have been measured for this picture; else it is copied.
  Result Run(VideoDevice*, DenoiseEstimatorHolder& estimators, VideoResource* to,
             VideoResource* from, const StabilizationParams&);

 private:
  Result CreateResources(VideoDevice*, const VideoResource& picture);
  Result SetConstants(VideoDevice*, u32 blockStride, f32 strength);
  Result RunPasses(VideoDevice*, SurfaceBase* to, SurfaceBase* from, SurfaceBase* motion);

  u32 groupCount_ = 0;
  WorkSurface lastOutput_, lastInput_;
  bool hasHistory_ = false;  // they hold the picture before
  WorkSurface groups_, result_, auxiliary_;
  ShaderPass denoisePass_, reducePass_;
};

}  // namespace roz
