#pragma once

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// The planes and buffers of one scaling; what an operation doesn't use may be missing.
struct ScalerSurfaces {
  SurfaceBase *to = nullptr, *toChroma = nullptr;  // RGB or luma, chroma
  SurfaceBase *luma = nullptr, *chroma = nullptr;
  SurfaceBase *horizontalTable = nullptr, *verticalTable = nullptr, *fourTapTable = nullptr;
  SurfaceBase* matrix = nullptr;
  SurfaceBase *threadBlock = nullptr, *parameterBlock = nullptr;
};

struct ScalerThreads {
  u32 global[2] = {}, local[2] = {1, 1};
  u32 sharedBytes = 0, extraSharedBytes = 0;
};

// Operations 168 to 177 and 188: from NV12 to NV12 or RGB.
Result RunScalerShader(VideoDevice*, u32 operation, const ScalerSurfaces&,
                       const FloatRect& fromRect, const ScalerThreads&);

}  // namespace roz
