#pragma once

#include "compute/knv_types.h"
#include "core/forward.h"
#include "core/resource/resource_format.h"
#include "gpu/surfaces/surface_format.h"

namespace roz {

// Bytes; 0 for an unknown data type.
u32 KnvChannelTypeSize(u32 dataType);
u32 KnvImageElementSize(KnvImageFormat format);

// Between images and whole pictures; a format with no counterpart becomes Invalid or {}.
ResourceFormat KnvGetResourceFormat(KnvImageFormat format);
KnvImageFormat KnvGetImageFormat(ResourceFormat format);

// How the GPU sees an image of the format; false if it can't. Both outputs may be null.
bool KnvLookupImageFormat(KnvImageFormat format, SurfaceFormat* surfaceFormat, u32* numberFormat);

// The wanted order if surfaces of this format may have it, else their first one, or 0.
u32 KnvChooseChannelOrder(SurfaceFormat surfaceFormat, u32 wantedOrder);

// Copies as many of the formats that images can be created with as there is room for, and tells how
// many there are. Both outputs may be null.
i32 KnvGetSupportedImageFormats(KnvContext* context, u32 capacity, KnvImageFormat* formats,
                                u32* count);

}  // namespace roz
