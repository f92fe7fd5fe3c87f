#pragma once

#include "vp/enhance/common/shader_pass.h"

namespace roz {

struct StabilizationParams;

// Takes noise out of luma by mixing each picture with the one before, which it follows by the
// motion of its blocks. Chroma is left to the caller.
class TemporalDenoiseFilter : public RootObject {
 public:
  TemporalDenoiseFilter();

  void ReleaseResources(VideoDevice*);
  void UpdateEnable(VideoDevice*);  // for each frame: forgets the last picture while it is off

  // Without measured motion the picture is only copied.
  Result Run(VideoDevice*, FactoryObjectHolder& estimators, VideoResource* to, VideoResource* from,
             const StabilizationParams&);

 private:
  Result Prepare(VideoDevice*, const VideoResource& from);
  Result Denoise(VideoDevice*, SurfaceBase* to, SurfaceBase* from, SurfaceBase* motion,
                 u32 blocksAcross, f32 strength);
  Result Remember(VideoDevice*, SurfaceBase* to, SurfaceBase* from);
  Result SumUp(VideoDevice*, SurfaceBase* motion);

  ShaderPass denoisePass_, sumPass_;
  WorkSurface lastInput_, lastOutput_;
  WorkSurface groups_, auxiliary_, sums_;  // about the result, for the GPU
  u32 width_ = 0, height_ = 0;
  u32 groupCount_ = 0;
  bool hasHistory_ = false;
};

}  // namespace roz
