#pragma once

#include "compute/kernel_container.h"
#include "core/forward.h"
#include "platform/types.h"

namespace roz {

// The way of applications into the compute runtime. The code names a function of OpenCL 1.2, its
// family in the upper half. The block holds words: the result comes first, then the function's
// arguments in their order, those of 64 bits at multiples of 8 bytes.
//
// 0 for an unknown code, or a block that is too small for it (a size of 0 is not looked at). Else
// 1, whatever the function answers.
u32 KnvDispatch(VideoDevice* device, u32 code, void* block, u32 blockSize);

// The argument's type as it stands in source code.
struct KnvArgTypeName {
  char text[32];
};
KnvArgTypeName KnvKernelArgTypeName(const KnvKernelArg& arg);

}  // namespace roz
