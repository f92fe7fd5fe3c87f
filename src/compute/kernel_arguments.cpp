#include "compute/kernel_arguments.h"

#include "core/first_form.h"

namespace roz {

i32 KnvSetKernelArg(KnvKernel*, u32, u32, const void*) {
  ROZ_FIRST_FORM();
  return kKnvSuccess;
}

i32 KnvSetKernelArgImage(KnvKernel*, u32, KnvMemObject*, SurfaceBase*, KnvImageFormat,
                         const KnvImageDesc&) {
  ROZ_FIRST_FORM();
  return kKnvSuccess;
}

i32 KnvSetKernelArgPattern(KnvKernel*, const u8*) {
  ROZ_FIRST_FORM();
  return kKnvSuccess;
}

i32 KnvEnqueueNDRangeKernel(KnvKernel*, KnvCommandQueue*, u32, const u32*, const u32*, const u32*,
                            const KnvEventList&) {
  ROZ_FIRST_FORM();
  return kKnvSuccess;
}

}  // namespace roz
