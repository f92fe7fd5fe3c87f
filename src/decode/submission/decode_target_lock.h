#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// When an application locks a decode target, it gets the target's readable copy, which is made now
// if the decoder has not made it already. Both answer 0 for resources without one; the front end
// then locks and unlocks in its ordinary way. `flags` are LockFlags; with kLockNoWait a copy that
// the GPU still uses gives kResultBusy. `pitch` may be null.
Result LockDecodeTargetResource(VideoDevice* device, VideoResource* resource, u32 flags,
                                void** data, u32* pitch);
Result UnlockDecodeTargetResource(VideoDevice* device, VideoResource* resource);

}  // namespace roz
