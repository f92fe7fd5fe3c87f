#pragma once

#include "platform/types.h"

namespace roz {

// Metadata surfaces hold an entry for each 8 x 8 tile of another surface. They are padded to blocks
// that fill `bytes` in every pipe.
struct MetaBlock {
  u32 width = 0, height = 0;  // elements of the other surface
};

MetaBlock ComputeMetaAlignDefault(u32 bitsPerTile, u32 bytes, u32 pipes);

struct MetaExtents {
  u32 pitch = 0, height = 0;  // elements of the other surface
  u64 sliceBytes = 0;
};

// Of 4-bit entries: as many rows of blocks as fill `baseAlign` bytes, a power of two
MetaExtents ComputeNibbleMetaInfo(u32 pitch, u32 height, const MetaBlock&, u32 baseAlign);

}  // namespace roz
