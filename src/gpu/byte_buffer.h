#pragma once

#include <span>

#include "core/forward.h"
#include "core/root_object.h"

// Buffers of plain bytes. For the host they are pictures of one-byte elements, 256 wide.
namespace roz {

Result CreateByteBuffer(VideoDevice*, VideoResource** out, u64 bytes, u32 heapType);

SurfaceBase* GetBufferSurface(VideoResource*);

// Into a buffer that the CPU can reach; a range that leaves it is refused. With kLockDiscard among
// the flags, the write doesn't wait for the GPU, and nothing else that stood there stays.
Result WriteByteBuffer(VideoDevice*, VideoResource*, u64 offset, std::span<const u8> bytes,
                       u32 lockFlags = 0);

}  // namespace roz
