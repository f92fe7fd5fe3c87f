#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Four uncompressed bitmap files, one behind the other, become four ARGB8888 resources. On failure
// there are none.
Result CreateResourceFromBitmap(VideoDevice* device, VideoResource* out[4], const u8* data,
                                u32 bytes);

}  // namespace roz
