#pragma once

#include "core/forward.h"
#include "core/root_object.h"
#include "platform/host/d3d11_ddi.h"

namespace roz {

// A buffer that is too big for one allocation of the host: as many as it takes, mapped one behind
// the other into a range of GPU addresses, which is an allocation too.
Result CreateBigBuffer(VideoDevice* device, const HostResourceRequest11& request, bool isProtected,
                       VideoResource** out);
void DestroyAllocations(VideoDevice* device, const AllocationHandles& handles);

}  // namespace roz
