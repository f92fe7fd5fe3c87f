#pragma once

#include "core/forward.h"
#include "core/root_object.h"
#include "gpu/surfaces/surface_format.h"

// Shader operations on whole planes, four samples at a time.
namespace roz {

// Operations 189 to 191: from one plane to another, each seen in a format of its own.
Result RunPlaneShader(VideoDevice*, u32 operation, SurfaceBase* to, SurfaceFormat toFormat,
                      SurfaceBase* from, SurfaceFormat fromFormat, SurfaceBase* constants);

// Operation 192: fills half of the output's rows.
Result RunHalfHeightPlaneShader(VideoDevice*, SurfaceBase* to, SurfaceBase* from);

// Operations 193 and 198: noise, detail and, in the first one, contrast of luma at once.
struct DualPlanePass {
  SurfaceBase *to = nullptr, *toHistory = nullptr;
  SurfaceBase *from = nullptr, *fromHistory = nullptr;
  SurfaceBase* curve = nullptr;  // like the histograms, of 256 words
  SurfaceBase *previousHistogram = nullptr, *histogram = nullptr;
  SurfaceBase *threads = nullptr, *constants = nullptr;
};
Result RunDualPlaneShader(VideoDevice*, u32 operation, const DualPlanePass&);

}  // namespace roz
