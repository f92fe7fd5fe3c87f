#pragma once

#include "platform/types.h"

namespace roz {

// How a GPU has its surfaces described, named after the first family that has them so.
enum class SurfaceGeneration : u8 { k110, k141, k143 };

// How the registers of the decoder take a buffer, named after the first GPU that has them so.
enum class DecodeWindow : u8 { kNone, k130a, k130c, k141a, k141b, k142a, k142b };

struct BufferForm {
  u32 format;           // the last word of the descriptor
  u32 recordBytes = 1;  // of what its size counts
};

struct SurfaceForm {
  SurfaceGeneration generation;
  BufferForm writable, constants, vertexConstants, vertexBuffer, scratch;
  u32 syncedCaches;  // coherency control
  DecodeWindow decodeWindow;
};

}  // namespace roz
