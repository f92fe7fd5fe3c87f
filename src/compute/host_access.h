#pragma once

#include "compute/knv_types.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Between memory objects and host memory, at once. One of the pointers is null. The range is the
// caller's to check.
Result KnvBufferHostTransfer(KnvMemObject* buffer, void* readTo, const void* writeFrom, u32 offset,
                             u32 bytes);
Result KnvImageHostTransfer(KnvMemObject* image, const KnvTransferRequest& request);

// From a region of the picture to that of one of its planes. Only x and y count.
void KnvScalePlaneRegion(const KnvMemObject& image, const KnvPlaneDesc& plane, u32 origin[2],
                         u32 region[2]);

}  // namespace roz
