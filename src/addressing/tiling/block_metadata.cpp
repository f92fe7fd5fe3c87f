/*
 * Sizes metadata surfaces and finds the entry of a tile, or the tile of an entry. Describe first
 * works out the padded layout that both directions share. ComputeAddrFromCoord then computes an
 * offset as if there were one pipe and inserts the pipe's number at the interleave.
 * ComputeCoordFromAddr removes that number, which leaves several possible rows of tiles, and tries
 * them through ComputeAddrFromCoord until one gives the address back.
 */
#include "addressing/tiling/block_metadata.h"

#include "addressing/bit_math.h"
#include "platform/rounding.h"

namespace roz {

MetaBlock ComputeMetaAlignDefault(u32 bitsPerTile, u32 bytes, u32 pipes) {
  u32 columns = bytes / bitsPerTile, rows = 1;
  // Halving columns and doubling rows keeps the number of tiles and brings the block near a
  // square. For 1024 / 4 = 256 columns and 4 pipes it stops at 32 columns and 8 rows, a block of
  // 256 x 256 elements. An odd count of columns ends it early.
  while (columns > 2 * pipes * rows && columns % 2 == 0) {
    columns /= 2;
    rows *= 2;
  }
  return {8 * columns, 8 * pipes * rows};
}

MetaExtents ComputeNibbleMetaInfo(u32 pitch, u32 height, const MetaBlock& block, u32 baseAlign) {
  constexpr u32 kElementsPerByte = 128;
  MetaExtents extents = {RoundUp(pitch, block.width), RoundUp(height, block.height)};
  // Reads the extents anew at each call, so the loop sees the added rows. 1920 x 1080 in blocks of
  // 256 x 256 becomes 2048 x 1280, which is 20480 bytes; for an alignment of 8192 one more row of
  // blocks makes 24576. The alignment must not be 0.
  const auto getBytes = [&] { return u64(extents.pitch) * extents.height / kElementsPerByte; };
  while (getBytes() % baseAlign != 0) extents.height += block.height;
  extents.sliceBytes = getBytes();
  return extents;
}

// --- BlockMetadata

namespace {

constexpr u32 kMaskBits = 4, kMaskBytes = 1024, kEntryBytes = 16384;
constexpr u32 kSliceAlignPerPipe = 2048;

}  // namespace

// Worked out anew for each call, so that both directions divide by the same sizes.
struct BlockMetadata::Layout {
  MetaBlock block;
  bool isMask = false;
  u32 blocksPerRow = 0, bytesPerEntry = 1;
  u64 sliceBytes = 0;                // of all pipes, as the others
  u32 blockBytes = 0, rowBytes = 0;  // a row of tiles
};

u32 BlockMetadata::ComputeMaskInfo(u32 pitch, u32 height, bool hasClassAlign, u32 banks,
                                   MetaBlock* block, MetaExtents* out) const {
  constexpr u32 kElementsPerUnit = 16384;
  *block = hasClassAlign ? GetClassBlock(kMaskBits)
                         : ComputeMetaAlignDefault(kMaskBits, kMaskBytes, pipes_);
  *out = ComputeNibbleMetaInfo(pitch, height, *block, pipes_ * interleaveBytes_ * banks);
  const u32 units = u32(u64(out->pitch) * out->height / kElementsPerUnit);
  // With 0 units the subtraction wraps to the largest number, so one comparison refuses both ends.
  // The block and extents are filled in even then.
  return units - 1 <= maxSliceTiles_ ? SurfAddrOk : SurfAddrInvalidParams;
}

bool BlockMetadata::Describe(const BlockMetaSurface& surface, Layout* out) const {
  const u32 bits = surface.bitsPerTile;
  if (surface.pitch == 0 || surface.height == 0 || bits == 0) return false;
  out->isMask = bits == kMaskBits;
  MetaExtents extents;
  if (out->isMask) {
    ComputeMaskInfo(surface.pitch, surface.height, false, 1, &out->block, &extents);
    out->sliceBytes = extents.sliceBytes;
  } else {
    out->block = surface.hasClassAlign ? GetClassBlock(bits)
                                       : ComputeMetaAlignDefault(bits, kEntryBytes, pipes_);
    out->bytesPerEntry = DivideUp(bits, 8);
    extents.pitch = RoundUp(surface.pitch, out->block.width);
    extents.height = RoundUp(surface.height, out->block.height);
    // 512 is the 64 elements of a tile times the 8 bits of a byte.
    out->sliceBytes = u64(extents.pitch) * extents.height * bits / 512;
    const u64 alignment = u64(pipes_) * kSliceAlignPerPipe;
    if (alignsSlices_) out->sliceBytes = RoundUp(out->sliceBytes, alignment);
  }
  out->blocksPerRow = extents.pitch / out->block.width;
  // A mask block of 256 x 256 takes 512 bytes, with 16 for a row of tiles. On 4 pipes each has 128
  // bytes, 8 rows of tiles.
  out->blockBytes = out->block.width * out->block.height * bits / 512;
  out->rowBytes = out->block.width * bits / 64;
  return true;
}

bool BlockMetadata::ComputeAddrFromCoord(const BlockMetaSurface& surface, const ElementCoord& at,
                                         ElementAddr* out) const {
  Layout layout;
  if (!Describe(surface, &layout)) return false;
  const MetaBlock& block = layout.block;
  const u32 x = at.x % block.width, y = at.y % block.height;
  const u32 half = block.width / 2;  // of a mask: its entries share the bytes of the first half

  const u64 index = u64(at.y / block.height) * layout.blocksPerRow + at.x / block.width;
  // Block and slice offsets count all pipes and are divided; in the block, one row of tiles in
  // every `pipes_` belongs to a pipe. For that mask, at x 300 and y 100 of slice 0: 512 / 4 + 3 *
  // 16 + 5 = 181.
  const u64 offset = (index * layout.blockBytes + layout.sliceBytes * at.slice) / pipes_ +
                     y / 8 / pipes_ * layout.rowBytes +
                     (layout.isMask ? x % half : x) / 8 * layout.bytesPerEntry;
  u32 pipe = 0;
  // The pipe depends on the position in the whole surface, not in the block, and is the same for
  // all slices.
  for (u32 i = 0; i < pipeBits_.size(); ++i) pipe |= pipeBits_[i].Evaluate(at.x, at.y, 0, 0) << i;
  *out = {InsertBits64(offset, pipe, Log2(interleaveBytes_), Log2(pipes_)),
          layout.isMask && x >= half ? kMaskBits : 0};
  return true;
}

// The offset tells the tile but for a few rows, one in each pipe.
bool BlockMetadata::ComputeCoordFromAddr(const BlockMetaSurface& surface,
                                         const ElementAddr& address, ElementCoord* out) const {
  Layout layout;
  if (!Describe(surface, &layout)) return false;
  const MetaBlock& block = layout.block;
  // Must take out the very bits that ComputeAddrFromCoord put in, or the divisions below go wrong.
  const u64 offset = RemoveBits64(address.bytes, Log2(interleaveBytes_), Log2(pipes_));
  const u64 sliceShare = layout.sliceBytes / pipes_;
  const u32 blockShare = layout.blockBytes / pipes_;
  const u32 index = u32(offset % sliceShare / blockShare);
  const u32 inBlock = u32(offset % sliceShare % blockShare);
  ElementCoord candidate = {
      .x = index % layout.blocksPerRow * block.width +
           inBlock % layout.rowBytes / layout.bytesPerEntry * 8 +
           (address.bitPosition != 0 ? block.width / 2 : 0),
      .y = index / layout.blocksPerRow * block.height + inBlock / layout.rowBytes * pipes_ * 8,
      .slice = u32(offset / sliceShare)};
  // Offset 181 gives x 296 and y 96, 104, 112 or 120, as the 4 pipes share it. The pipe in the
  // address settles which. The result is the first element of the tile.
  for (u32 pipe = 0; pipe < pipes_; ++pipe, candidate.y += 8) {
    ElementAddr found;
    ComputeAddrFromCoord(surface, candidate, &found);
    if (found.bytes != address.bytes || found.bitPosition != address.bitPosition) continue;
    *out = candidate;
    return true;
  }
  // No row gives this address, for example because the bit position is neither 0 nor 4.
  return false;
}

}  // namespace roz
