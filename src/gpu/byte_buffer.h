#pragma once

#include <span>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

Result CreateByteBuffer(VideoDevice*, VideoResource** out, u64 bytes, u32 heapType);

SurfaceBase* GetBufferSurface(VideoResource*);

Result WriteByteBuffer(VideoDevice*, VideoResource*, u64 offset,
                       std::span<const u8> bytes);  // of a buffer that the CPU can reach; the
                                                    // caller keeps both inside it

}  // namespace roz
