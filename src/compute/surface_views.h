#pragma once

#include "compute/knv_types.h"
#include "core/forward.h"

namespace roz {

KnvMemObject* KnvCreateImageFromSurfacePlane(KnvContext*, VideoResource*, u32 plane,
                                             KnvImageFormat);

KnvMemObject* KnvCreateSurfaceImageForPlane(KnvContext*, VideoResource*, u32 plane);

}  // namespace roz
