/*
 * Computes the size and alignment of compression metadata and the places of mask and depth entries
 * within theirs. Sizes are rounded to whole pipes. Both address methods share MapMetaAddr, which
 * takes the pipe and bank bits out of a surface address, scales the rest down to tile entries and
 * puts the bits back. Families before 130 get an error from all three operations.
 */
#include <algorithm>
#include <bit>

#include "addressing/bit_math.h"
#include "addressing/tiling/engine10b_addressing.h"
#include "addressing/tiling/tile_info.h"
#include "platform/rounding.h"

namespace roz {
namespace {

constexpr u32 kMaskBits = 4, kDepthBits = 32;  // for each 8 x 8 tile

}  // namespace

u32 AddressingEngine10B::GetMetaAlign(u32 pipeConfig) const {
  constexpr u32 kWideConfigs[] = {8, 11, 13, 14, 15, 17, 18};
  return std::ranges::count(kWideConfigs, pipeConfig) != 0 ? 64 : 32;
}

u32 AddressingEngine10B::ComputeDataMetaInfo(u32 bitsPerElement, u32 samples, u64 surfSize,
                                             u32 tileMode, const TileInfo& tiles,
                                             DataMetaInfo* out) const {
  constexpr u32 kSurfaceBytesPerByte = 256;
  if (!isLaterFamily_ || !GetTileModeProperties(tileMode).isMacro) return SurfAddrNotSupported;
  if (bitsPerElement == 0 || tiles.banks == 0) return SurfAddrInvalidParams;

  // One interleave on each pipe: 256 bytes on 8 pipes make 2048, and 16 banks raise the base
  // alignment to 32768.
  const u32 pipeBytes = interleaveBytes_ * GetPipeCount(tiles);
  *out = {.bytes = surfSize / kSurfaceBytesPerByte, .baseAlign = pipeBytes * tiles.banks};
  out->splitBytes = out->bytes;
  // At least 1, because the division below would fail if a split were smaller than one sample's
  // tile.
  const u32 samplesPerSplit = std::max(tiles.tileSplitBytes / (bitsPerElement * 8), 1u);
  if (samples > samplesPerSplit) {
    // With 8 samples and 2 to a split there are 4 parts, each with a quarter of the bytes. A part
    // that doesn't fill whole pipes is reported as 0.
    out->splitBytes /= samples / samplesPerSplit;
    if (out->splitBytes % pipeBytes != 0) out->splitBytes = 0;
  }
  // Both flags must be taken before the size is rounded up, after which it would always cover
  // whole pipes. A split size of 0 stays 0 when rounded.
  out->hasWholeBanks = out->bytes % out->baseAlign == 0;
  out->hasWholePipes = out->bytes % pipeBytes == 0;
  out->bytes = RoundUp(out->bytes, pipeBytes);
  out->splitBytes = RoundUp(out->splitBytes, pipeBytes);
  return SurfAddrOk;
}

// Metadata lies in the pipe and bank of the surface bytes that it describes. Counts 4-bit units.
u64 AddressingEngine10B::MapMetaAddr(u64 surfaceByte, u32 bitsPerElement, u32 bitsPerTile,
                                     const TileInfo& tiles) const {
  const u32 interleave = Log2(interleaveBytes_), pipeBits = Log2(GetPipeCount(tiles));
  const u32 bankBits = Log2(tiles.banks);
  // The pipe bits stand right above the interleave and the bank bits above them.
  const u64 pipe = ExtractBits64(surfaceByte, interleave, interleave + pipeBits - 1);
  const u64 bank =
      ExtractBits64(surfaceByte, interleave + pipeBits, interleave + pipeBits + bankBits - 1);
  const u64 tile =
      RemoveBits64(surfaceByte, interleave, pipeBits + bankBits) / (8 * bitsPerElement);
  // The bank becomes the lowest part of the tile number, then the number is scaled to the entry
  // size: 1 unit for a mask, 8 for depth.
  const u64 units = InsertBits64(tile, bank, 0, bankBits) * (bitsPerTile / 4);
  // One bit higher than in a byte address, since units are half bytes: with an interleave of 256,
  // bit 9 here is bit 8 of the byte.
  return InsertBits64(units, pipe, interleave + 1, pipeBits);
}

u32 AddressingEngine10B::ComputeMaskMetaAddr(u64 surfaceByte, u32 bitsPerElement,
                                             const TileInfo& tiles, ElementAddr* out) const {
  if (!isLaterFamily_) return SurfAddrNotSupported;
  if (bitsPerElement == 0 || !IsValidTileInfo(tiles)) return SurfAddrInvalidParams;
  // Two masks share a byte, and odd units take its upper half: unit 7 is byte 3, bit 4.
  const u64 units = MapMetaAddr(surfaceByte, bitsPerElement, kMaskBits, tiles);
  *out = {units / 2, units % 2 != 0 ? 4u : 0u};
  return SurfAddrOk;
}

// Depth entries take 8 units each, so they start on a whole byte and the bit offset is 0.
u32 AddressingEngine10B::ComputeDepthMetaAddr(u64 surfaceByte, u32 bitsPerElement,
                                              const TileInfo& tiles, ElementAddr* out) const {
  if (!isLaterFamily_) return SurfAddrNotSupported;
  if (bitsPerElement == 0 || !IsValidTileInfo(tiles)) return SurfAddrInvalidParams;
  *out = {MapMetaAddr(surfaceByte, bitsPerElement, kDepthBits, tiles) / 2, 0};
  return SurfAddrOk;
}

}  // namespace roz
