#pragma once

#include "compute/knv_types.h"
#include "core/forward.h"

namespace roz {

// All answer 0 or a KnvError. An image or a buffer is passed as the address of a KnvMemObject*.
i32 KnvSetKernelArg(KnvKernel* kernel, u32 index, u32 bytes, const void* value);

// An image argument that is one plane of the image, in a format of its own.
i32 KnvSetKernelArgImage(KnvKernel* kernel, u32 index, KnvMemObject* image, SurfaceBase* surface,
                         KnvImageFormat format, const KnvImageDesc& desc);

// What a fill kernel repeats, as its argument 1.
inline constexpr u32 kKnvPatternBytes = 128;
i32 KnvSetKernelArgPattern(KnvKernel* kernel, const u8 pattern[kKnvPatternBytes]);

// Launches the kernel with the arguments that it has. `offset` and `local` may be null.
i32 KnvEnqueueNDRangeKernel(KnvKernel* kernel, KnvCommandQueue* queue, u32 dimensions,
                            const u32* offset, const u32* global, const u32* local,
                            const KnvEventList& events);

}  // namespace roz
