#pragma once

#include "compute/knv_types.h"
#include "core/forward.h"

namespace roz {

KnvMemObject* KnvCreateImageFromSurfacePlane(KnvContext*, VideoResource*, u32 plane,
                                             KnvImageFormat);

KnvMemObject* KnvCreateSurfaceImageForPlane(KnvContext*, VideoResource*, u32 plane);

KnvMemObject* KnvCreateFromD3D11Texture2D(KnvContext* context, VideoResource* texture, u32 handle,
                                          i32* error = nullptr);

}  // namespace roz
