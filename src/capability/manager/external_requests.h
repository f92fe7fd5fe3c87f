#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// A request of somebody outside who wants to limit the features, or to know about them. Its first
// word is its size; the processor's number is 0 on Direct3D 9.
Result HandleFeatureCallbackRequest(void* request, VideoDevice*, u32 processorInstance);

}  // namespace roz
