/*
 * Converts between the coordinates of an element and the address of the metadata entry of its 8 x
 * 8 tile, for masks of 4 bits and depth data of 32 bits per tile. Both directions start from
 * DescribeMetaSurface, which derives padding, blocks and entry counts from the surface. The way to
 * an address is computed directly. The way back narrows the address to a few groups and runs the
 * forward computation on their tiles until one matches, so a change to the forward path carries
 * over to the search but the narrowing must be kept in step.
 */
#include <bit>

#include "addressing/bit_math.h"
#include "addressing/tiling/block_metadata.h"
#include "addressing/tiling/engine10_addressing.h"
#include "platform/rounding.h"

namespace roz {
namespace {

constexpr u32 kGroup = 32;  // elements of a group of 4 x 4 tiles, in both directions

// The entries of a group lie in all pipes. In its own pipe, a tile is told apart by a few bits of
// its column and row; `shift` bits of an entry's index are the group's own, and where the tile
// takes more, `width`, groups interleave.
struct TileOrder {
  u8 pipeConfig, shift, width;
  std::array<AddrBitSetting, 3> bits;
};

// A pipe configuration without a row here has no metadata addressing. In a row with shift 2 and
// width 3, a group owns 4 entries of a pipe but the tile sets 3 bits, so 1 << (3 - 2) = 2 groups
// interleave.
constexpr TileOrder kTileOrders[] = {{1, 3, 3, ParsePattern<3>("X1^Y0 X1^Y1 X1")},
                                     {5, 2, 2, ParsePattern<3>("X1^Y1 X1")},
                                     {6, 2, 2, ParsePattern<3>("X1^Y0 X1")},
                                     {7, 2, 2, ParsePattern<3>("X1^Y0 X1^Y1")},
                                     {8, 2, 3, ParsePattern<3>("X1^Y0 X1^Y1 X1")},
                                     {9, 1, 1, ParsePattern<3>("X1")},
                                     {10, 1, 1, ParsePattern<3>("X0")},
                                     {11, 1, 2, ParsePattern<3>("X1^Y1 X1")},
                                     {12, 1, 1, ParsePattern<3>("X0")},
                                     {13, 1, 2, ParsePattern<3>("X1^Y0 X1")},
                                     {14, 1, 2, ParsePattern<3>("X1^Y0 X1^Y1")},
                                     {15, 1, 3, ParsePattern<3>("X1^Y0 X1^Y1 X1")},
                                     {17, 0, 2, ParsePattern<3>("X1^Y1 X1")},
                                     {18, 0, 2, ParsePattern<3>("X1^Y0 X1")}};

}  // namespace

struct AddressingEngine10::MetaLayout {
  const TileOrder* order = nullptr;
  bool isInRows = false;  // groups in rows over the whole surface, not block by block
  u32 bitsPerTile = 0, pipes = 0;
  u32 pitch = 0, height = 0;  // padded, in elements
  MetaBlock block;
  u32 entriesPerBlock = 0, entriesPerSlice = 0;  // of a pipe

  // Rows of groups end at the padded pitch or at the block's edge, depending on the layout. A
  // pitch of 256 gives 8 groups.
  u32 GetGroupsPerRow() const { return (isInRows ? pitch : block.width) / kGroup; }
};

u32 AddressingEngine10::GetMetaAlign(u32 pipeConfig) const {
  return pipeConfig == 13 || pipeConfig == 15 || pipeConfig == 17 ? 64 : 32;
}

// Expects a fresh layout, since a null order is what reveals an unlisted pipe configuration. That
// and an empty surface give false.
bool AddressingEngine10::DescribeMetaSurface(const MetaSurface& surface, MetaLayout* out) const {
  constexpr u32 kMaskBits = 4, kMaskBytes = 1024, kDepthBits = 32, kDepthBytes = 16384;
  const TileInfo& tiles = surface.tileInfo;
  for (const TileOrder& order : kTileOrders) {
    if (order.pipeConfig == tiles.pipeConfig) out->order = &order;
  }
  if (out->order == nullptr || surface.pitch == 0 || surface.height == 0) return false;

  const u32 align = GetMetaAlign(tiles.pipeConfig);
  out->isInRows = surface.hasClassAlign;
  out->pipes = GetPipeCount(tiles);
  out->bitsPerTile = surface.isMask ? kMaskBits : kDepthBits;
  out->block = surface.hasClassAlign
                   ? MetaBlock{align, align}
                   : ComputeMetaAlignDefault(out->bitsPerTile,
                                             surface.isMask ? kMaskBytes : kDepthBytes, out->pipes);
  if (surface.isMask) {
    const MetaExtents extents = ComputeNibbleMetaInfo(surface.pitch, surface.height, out->block,
                                                      out->pipes * interleaveBytes_);
    out->pitch = extents.pitch;
    out->height = extents.height;
  } else {
    out->pitch = RoundUp(surface.pitch, out->block.width);
    out->height = RoundUp(surface.height, out->block.height);
  }
  // Counts whole tiles of the padded surface: 256 x 128 elements are 32 * 16 = 512 tiles.
  u32 tilesPerSlice = out->pitch / 8 * (out->height / 8);
  if (HasFlag(kLibraryAlignMetaSlices) && !surface.isMask) {
    // Pads a slice to a multiple of 2048 bits for each pipe. With 8 pipes and 32 bits per tile
    // that is a multiple of 512 tiles.
    tilesPerSlice = RoundUp(tilesPerSlice, out->pipes * 2048 / out->bitsPerTile);
  }
  out->entriesPerSlice = tilesPerSlice / out->pipes;
  // 256 entries of 4 bits make 1024 bits and 512 of 32 bits make 16384, the same numbers that size
  // the block above, so they must change together.
  out->entriesPerBlock = surface.isMask ? 256 : 512;
  return true;
}

bool AddressingEngine10::ComputeMetaAddrFromCoord(const MetaSurface& surface,
                                                  const ElementCoord& at, ElementAddr* out) const {
  MetaLayout layout;
  if (!DescribeMetaSurface(surface, &layout)) return false;

  const TileOrder& order = *layout.order;
  const MetaBlock& block = layout.block;
  u32 x = at.x, y = at.y;
  // Entries are counted within one pipe until the pipe is inserted at the end.
  u64 first = u64(at.slice) * layout.entriesPerSlice;
  if (!layout.isInRows) {
    // Blocks are numbered through all slices, row by row. After this x and y are relative to the
    // block, so the group below is counted inside it.
    const u64 row = u64(at.slice) * (layout.height / block.height) + y / block.height;
    first = (row * (layout.pitch / block.width) + x / block.width) * layout.entriesPerBlock;
    x %= block.width;
    y %= block.height;
  }
  const u32 group = y / kGroup * layout.GetGroupsPerRow() + x / kGroup;
  // The group number goes above the group's own bits, then the bits that the tile sets are
  // cleared. With shift 2 and width 3, groups 4 and 5 give 16 and 20, and both become 16: they
  // share entries 16 to 23.
  u32 entry = (group << order.shift) >> order.width << order.width;
  for (u32 i = 0; i < order.bits.size(); ++i) {
    // The patterns count tiles, so X1 is bit 4 of x in elements.
    entry += order.bits[i].Evaluate(at.x / 8, at.y / 8, 0, 0) << i;
  }
  const u32 pipe = ComputePipeFromCoord({.tileMode = kTileModeMacro, .tileInfo = &surface.tileInfo},
                                        {.x = at.x, .y = at.y});
  // The pipe is inserted just above the interleaved bytes, counted in bits: 256 bytes put it at
  // bit 11, and 8 pipes take 3 bits. A mask entry may then start at bit 0 or 4 of its byte.
  const u64 bits = InsertBits64((first + entry) * layout.bitsPerTile, pipe,
                                Log2(interleaveBytes_ * 8), Log2(layout.pipes));
  *out = {bits / 8, u32(bits % 8)};
  return true;
}

// The address tells the group, or a few that interleave. The tile is the one whose entry lies
// there.
bool AddressingEngine10::ComputeMetaCoordFromAddr(const MetaSurface& surface,
                                                  const ElementAddr& address,
                                                  ElementCoord* out) const {
  MetaLayout layout;
  if (!DescribeMetaSurface(surface, &layout)) return false;

  const TileOrder& order = *layout.order;
  const MetaBlock& block = layout.block;
  // Dropping the pipe leaves the offset within that pipe. The pipe is not lost, as the comparison
  // at the end uses the full address.
  const u64 bits = RemoveBits64(address.bytes * 8 + address.bitPosition, Log2(interleaveBytes_ * 8),
                                Log2(layout.pipes));
  const u64 entry = bits / layout.bitsPerTile;
  u32 offset = u32(entry % layout.entriesPerSlice);
  ElementCoord origin = {.slice = u32(entry / layout.entriesPerSlice)};
  if (!layout.isInRows) {
    const u32 blocksPerRow = layout.pitch / block.width;
    const u32 blocksPerSlice = blocksPerRow * (layout.height / block.height);
    // With 4 blocks in a row and 8 in a slice, block 13 lies in slice 1, at row 5 / 4 = 1 and
    // column 13 % 4 = 1.
    const u64 index = entry / layout.entriesPerBlock;
    offset = u32(entry % layout.entriesPerBlock);
    origin = {.x = u32(index % blocksPerRow) * block.width,
              .y = u32(index % blocksPerSlice) / blocksPerRow * block.height,
              .slice = u32(index / blocksPerSlice)};
  }
  // Undoes the clearing of the forward path. With shift 2 and width 3, offset 21 becomes 16 and
  // then group 4, so the 32 tiles of groups 4 and 5 are tried.
  const u32 firstGroup = offset >> order.width << order.width >> order.shift;
  const u32 groups = 1u << (order.width - order.shift), tilesPerGroup = kGroup / 8 * kGroup / 8;
  for (u32 i = 0; i < groups * tilesPerGroup; ++i) {
    const u32 group = firstGroup + i / tilesPerGroup, tile = i % tilesPerGroup;
    // Each candidate is the first element of its tile, so that is the coordinate returned for the
    // entry.
    const ElementCoord candidate = {
        .x = origin.x + group % layout.GetGroupsPerRow() * kGroup + tile % 4 * 8,
        .y = origin.y + group / layout.GetGroupsPerRow() * kGroup + tile / 4 * 8,
        .slice = origin.slice};
    ElementAddr found;
    // Byte and bit must both match, so an address inside an entry but not at its start finds
    // nothing. The height check skips groups that reach past the padded surface.
    if (candidate.y < layout.height && ComputeMetaAddrFromCoord(surface, candidate, &found) &&
        found.bytes == address.bytes && found.bitPosition == address.bitPosition) {
      *out = candidate;
      return true;
    }
  }
  return false;
}

}  // namespace roz
