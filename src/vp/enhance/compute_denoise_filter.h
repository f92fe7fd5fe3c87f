#pragma once

#include "vp/enhance/shader_denoise_filter.h"

namespace roz {

// Mixes with kernels.
class ComputeDenoiseFilter : public ShaderDenoiseFilter {
 protected:
  Result BlendPlane(VideoDevice*, SurfaceBase* output, SurfaceBase* current, SurfaceBase* reference,
                    f32 strength, u32 plane) override;
  Result BlendPlaneToOutput(VideoDevice*, SurfaceBase* output, SurfaceBase* current,
                            SurfaceBase* reference, f32 strength, u32 plane) override;
};

}  // namespace roz
