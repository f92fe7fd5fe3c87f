#pragma once

#include <span>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// One deinterlacing pass by its operation: 1, 3, 5, 22, 28 or 70. The surfaces are the output, the
// previous picture (not for 5), the current one, and then, for those that look at motion, the next
// one, the motion map and the new motion map (not for 70). As a frame, the output is written with
// a shader in any case.
Result RunFieldPass(VideoDevice*, u32 operation, std::span<VideoResource* const> surfaces,
                    bool secondField, bool asFrame);

}  // namespace roz
