#pragma once

#include "d3d11/device/function_table.h"

namespace roz {

// Enumerators, processors, their states and views, and the Blt.
void FillProcessorFunctions(const VideoFunctionTables&);

}  // namespace roz
