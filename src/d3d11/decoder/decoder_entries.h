#pragma once

#include "d3d11/device/function_table.h"

namespace roz {

// Creation, destruction and frames of decoders; the questions about them are in decoder_caps.
void FillDecoderFunctions(const VideoFunctionTables&);

}  // namespace roz
