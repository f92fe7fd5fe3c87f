#pragma once

#include "d3d11/device/function_table.h"

namespace roz {

void FillDecoderFunctions(const VideoFunctionTables&);

}  // namespace roz
