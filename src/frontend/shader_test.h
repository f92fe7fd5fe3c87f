#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// For tests of single operations: adds the GPU time of the last pass to a file, if the settings
// have each pass submitted by itself.
void LogShaderTestTime(VideoDevice*);

}  // namespace roz
