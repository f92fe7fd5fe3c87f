#include "addressing/tiling/block_metadata.h"

#include "addressing/bit_math.h"

namespace roz {

MetaBlock ComputeMetaAlignDefault(u32 bitsPerTile, u32 bytes, u32 pipes) {
  u32 columns = bytes / bitsPerTile, rows = 1;
  while (columns > 2 * pipes * rows && columns % 2 == 0) {
    columns /= 2;
    rows *= 2;
  }
  return {8 * columns, 8 * pipes * rows};
}

MetaExtents ComputeNibbleMetaInfo(u32 pitch, u32 height, const MetaBlock& block, u32 baseAlign) {
  constexpr u32 kElementsPerByte = 128;
  MetaExtents extents = {AlignUp(pitch, block.width), AlignUp(height, block.height)};
  const auto getBytes = [&] { return u64(extents.pitch) * extents.height / kElementsPerByte; };
  while (getBytes() % baseAlign != 0) extents.height += block.height;
  extents.sliceBytes = getBytes();
  return extents;
}

}  // namespace roz
