#pragma once

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

// 1 when the code is known, whatever comes of it.
u32 KnvDispatch(VideoDevice* device, u32 code, void* block, u32 blockSize);

}  // namespace roz
