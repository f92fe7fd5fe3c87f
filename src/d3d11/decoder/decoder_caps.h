#pragma once

#include "d3d11/device/function_table.h"

namespace roz {

// What an application may ask about decoders before it creates one.
void FillDecoderCapsFunctions(const VideoFunctionTables&);

}  // namespace roz
