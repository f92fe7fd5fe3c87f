#pragma once

#include "compute/command_queue.h"
#include "compute/knv_types.h"
#include "core/forward.h"

namespace roz {

class KnvKernel;
struct KnvSamplerBinding;

// All answer 0 or a KnvError. An argument keeps its value until it is set again.

// An image, a buffer or a sampler is passed as the address of a pointer to it, local memory as its
// size alone. The kernel holds the object until the argument is set anew.
i32 KnvSetKernelArg(KnvKernel* kernel, u32 index, u32 bytes, const void* value);

// An image argument that is one plane of the image, in a format of its own. For a launch that runs
// at once there need not be an image: then the surface is all.
i32 KnvSetKernelArgImage(KnvKernel* kernel, u32 index, KnvMemObject* imageOrNull,
                         SurfaceBase* surface, KnvImageFormat format, const KnvImageDesc& desc);
i32 KnvSetKernelArgBuffer(KnvKernel* kernel, u32 index, KnvMemObject* bufferOrNull,
                          SurfaceBase* surface, u32 byteSize);

// What a fill kernel repeats, as its argument 1.
inline constexpr u32 kKnvPatternBytes = 128;
i32 KnvSetKernelArgPattern(KnvKernel* kernel, const u8 pattern[kKnvPatternBytes]);

// False if it doesn't fit.
bool KnvWriteArgValue(KnvKernel* kernel, u32 index, const void* value, u32 bytes);

// How the GPU reads images for a sampler value, as containers and kernels have it.
KnvSamplerBinding KnvDecodeSampler(u32 slot, u32 value);

// Launches the kernel with the arguments that it has. `offset` and `local` may be null.
i32 KnvEnqueueNDRangeKernel(KnvKernel* kernel, KnvCommandQueue* queue, u32 dimensions,
                            const u32* offset, const u32* global, const u32* local,
                            const KnvEventList& events = {});

}  // namespace roz
