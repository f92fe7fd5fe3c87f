#pragma once

#include "compute/knv_types.h"
#include "core/forward.h"
#include "core/resource/video_resource.h"

namespace roz {

// Memory objects over surfaces of the host. Once a surface has gone, its objects are lost. No pixel
// is copied.

// A plane as an image would see it; false if there is no such plane or the GPU can't see it so.
bool KnvDescribeSurfacePlane(VideoResource* resource, u32 plane, KnvImageFormat format,
                             KnvPlaneDesc* view);

// One plane, for image arguments and for buffer arguments of kernels; null if there is no such
// plane or the GPU can't see it so.
KnvMemObject* KnvCreateImageFromSurfacePlane(KnvContext* context, VideoResource* resource,
                                             u32 plane, KnvImageFormat format);
KnvMemObject* KnvCreateSurfaceImageForPlane(KnvContext* context, VideoResource* resource,
                                            u32 plane);

// All planes, in formats that follow from the surface's.
KnvMemObject* KnvCreateImageForSurface(KnvContext* context, VideoResource* resource,
                                       i32* error = nullptr);

// The same for a texture of an application, which is marked as shared. `handle` is the
// application's. Where somebody outside limits the features, pictures in the decoder's layout are
// copied after all, at each launch.
KnvMemObject* KnvCreateFromD3D11Texture2D(KnvContext* context, VideoResource* texture, u32 handle,
                                          i32* error = nullptr);

void KnvMarkResourceShared(VideoResource* resource);

i32 KnvGetMemObjectInfo(KnvMemObject* object, const KnvQuery& query);
i32 KnvGetImageInfo(KnvMemObject* image, const KnvQuery& query);

}  // namespace roz
