/*
 * Sizes and addresses the metadata that accompanies a surface: entries for depth, for masks and
 * for compressed data. The Info methods choose a metadata block, let LayOutMetaLevels cover the
 * surface with such blocks, and derive size and alignment. The Addr methods run the matching Info
 * method first, build an equation from its block, and evaluate it for a position.
 * ComputeDataMetaCoord solves the same equation backwards. Block and metaBlockBytes must therefore
 * be set before levels are laid out or an equation is built.
 */
#include <algorithm>
#include <bit>

#include "addressing/bit_math.h"
#include "addressing/swizzling/engine13b_addressing.h"
#include "platform/rounding.h"

namespace roz {
namespace {

constexpr BlockExtents kTile = {8, 8, 1};  // pixels that an entry of depth and masks describes

// Rounds the element down to a power of two from 1 to 16 bytes to index the tables: 96 bits are 12
// bytes and use the entry for 8.
const BlockExtents& GetDataTile(const E13MetaSurface& surface, bool isVolume) {
  const u32 elementLog2 = Log2(std::bit_floor(std::clamp(surface.bitsPerElement / 8, 1u, 16u)));
  return (isVolume ? kVolumeMicroBlocks : kPictureMicroBlocks)[elementLog2];
}

}  // namespace

// Logarithm of the pipes that metadata is spread over, at most 5. In XOR modes it can't exceed the
// block's bits above the interleave: a 4 KiB block with a 256-byte interleave leaves 12 - 8 = 4.
// The inner min keeps the unsigned difference from wrapping when the block is the smaller one.
u32 Engine13AddressingB::MetaXorBits(u32 flags, u32 swizzleMode) const {
  if ((flags & kMetaPipeAligned) == 0) return 0;
  const u32 pipes = pipeCountLog2_ + engineCountLog2_, bits = pipes > 4 ? 5 : pipes;
  if (!HasMode(swizzleMode, ModePipeXor)) return bits;
  const u32 blockLog2 = SwizzleModeBlockLog2(swizzleMode);
  return std::min(bits, blockLog2 - std::min(blockLog2, pipeInterleaveLog2_));
}

u32 Engine13AddressingB::CountMetaUnits(u32 flags) const {
  return (flags & kMetaUnitAligned) != 0 ? 1u << (engineCountLog2_ + unitsPerEngineLog2_) : 1;
}

// Blocks of the base level, and behind it those of the others, as the surface has its own. All
// levels of at most half a block's width and height share one, each half as far in as the last.
void Engine13AddressingB::LayOutMetaLevels(const E13MetaSurface& surface, E13MetaInfo* out) const {
  // Needs block and metaBlockBytes from the caller. It works in whole metadata blocks and converts
  // pitch and height to pixels only at the end.
  const BlockExtents& block = out->block;
  const bool isVolume = surface.resourceType == kResource3d;
  BlockExtents blocks = {DivideUp(surface.width, block.width),
                         DivideUp(surface.height, block.height),
                         DivideUp(surface.numSlices, block.depth)};
  out->numSlices = blocks.depth * block.depth;
  // The array of levels is optional. If given, it needs room for numMipLevels entries.
  const auto note = [&](u32 level, const E13MetaMipInfo& info) {
    if (out->mipInfo != nullptr) out->mipInfo[level] = info;
  };
  BlockExtents total = blocks;
  E13MetaMipInfo place = {.width = blocks.width, .height = blocks.height, .depth = blocks.depth};
  note(0, place);
  if (surface.numMipLevels > 1) {
    const bool isRight = GetMipChainDirection(surface.resourceType, surface.swizzleMode, blocks) ==
                         ChainDirection::Right;
    // The chain lengthens the surface along one axis only. A direction other than Right counts as
    // Down here, for the total as well as for the steps.
    u32& length = isRight ? total.width : total.height;
    length += length < 3 && surface.numMipLevels > 3 ? length + 2 : DivideUp(length, 2);

    u32 tailOffset = out->metaBlockBytes;
    for (u32 level = 1; level < surface.numMipLevels; ++level) {
      if (!place.inMipTail) {
        // The step is measured with the extents of the level before, so it has to be taken before
        // blocks is halved.
        const BlockExtents step =
            GetMipChainStep(isRight ? ChainDirection::Right : ChainDirection::Down, level, blocks);
        place.x += step.width;
        place.y += step.height;
        blocks = {DivideUp(blocks.width, 2), DivideUp(blocks.height, 2),
                  isVolume ? DivideUp(blocks.depth, 2) : blocks.depth};
        place.width = blocks.width;
        place.height = blocks.height;
        place.depth = blocks.depth;
        // Compares pixels, since a count of one block can't tell a full block from a half-filled
        // one. The first level that fits still moves on to a new place; later ones stay there and
        // differ only in offset.
        place.inMipTail = DivideUp(surface.width, 1u << level) <= block.width / 2 &&
                          DivideUp(surface.height, 1u << level) <= block.height / 2;
      }
      // With blocks of 4096 bytes, the levels in the tail start at 2048, 1024, 512 and so on.
      if (place.inMipTail) place.offset = tailOffset /= 2;
      note(level, place);
    }
  }
  out->pitch = total.width * block.width;
  out->height = total.height * block.height;
  out->blocksPerSlice = total.width * total.height;
}

// An entry takes 4 bytes for a tile of 8 x 8 pixels. The smallest block holds 1024 of them: 256 x
// 256 pixels in 4 KiB.
u32 Engine13AddressingB::ComputeDepthMetaInfo(const E13MetaSurface& surface,
                                              E13MetaInfo* out) const {
  const u64 pipes = 1u << MetaXorBits(surface.flags, surface.swizzleMode);
  const u32 units = CountMetaUnits(surface.flags);
  const u32 tilesLog2 = pipes == 1 && units == 1 ? 10 : engineCountLog2_ + unitsPerEngineLog2_ + 10;
  // An odd number of bits can't be split evenly. The spare one goes to the height if there are mip
  // levels, otherwise to the width: 11 bits give 512 x 256 pixels for a single level.
  const u32 heightLog2 = surface.numMipLevels > 1 ? tilesLog2 - tilesLog2 / 2 : tilesLog2 / 2;
  out->block = {8u << (tilesLog2 - heightLog2), 8u << heightLog2, 1};
  out->metaBlockBytes = 4u << tilesLog2;
  LayOutMetaLevels(surface, out);
  out->sliceSize = u64(out->blocksPerSlice) * out->metaBlockBytes;

  u64 alignment = std::max({u64(interleaveBytes_) * units * pipes, u64(out->metaBlockBytes),
                            u64(SwizzleModeBlockBytes(surface.swizzleMode))});
  out->baseAlign = u32(alignment);
  // baseAlign is already stored, so this larger alignment affects only the padding of the size.
  // With 8 pipes and tilesLog2 10 it is at least 2048 * 8 = 16 KiB.
  if (!HasMode(surface.swizzleMode, ModePipeXor) && pipes > 2) {
    alignment = std::max(alignment, (u64{2} << tilesLog2) * pipes);
  }
  out->metaSize = RoundUp(out->sliceSize * std::max(surface.numSlices, 1u), alignment);
  return SurfAddrOk;
}

// An entry takes half a byte, hence the shift by tilesLog2 - 1. The least block of 2^13 tiles
// covers 1024 x 512 pixels in 4 KiB.
u32 Engine13AddressingB::ComputeMaskMetaInfo(const E13MetaSurface& surface,
                                             E13MetaInfo* out) const {
  constexpr u32 kLeast = 13;
  const u64 pipes = 1u << MetaXorBits(surface.flags, surface.swizzleMode);
  const u32 units = CountMetaUnits(surface.flags);
  const u32 tilesLog2 = pipes == 1 && units == 1
                            ? kLeast
                            : std::max(kLeast, engineCountLog2_ + unitsPerEngineLog2_ + 10);
  out->block = {8u << (tilesLog2 - tilesLog2 / 2), 8u << tilesLog2 / 2, 1};
  out->metaBlockBytes = 1u << (tilesLog2 - 1);
  // Masks are laid out for the base level alone, whatever number of levels the surface has.
  E13MetaSurface oneLevel = surface;
  oneLevel.numMipLevels = 1;
  LayOutMetaLevels(oneLevel, out);
  out->sliceSize = u64(out->blocksPerSlice) * out->metaBlockBytes;
  const u64 alignment = u64(interleaveBytes_) * units * pipes;
  out->metaSize = RoundUp(out->sliceSize * std::max(surface.numSlices, 1u), alignment);
  out->baseAlign = u32(std::max(
      {alignment, u64(out->metaBlockBytes), u64(SwizzleModeBlockBytes(surface.swizzleMode))}));
  return SurfAddrOk;
}

u32 Engine13AddressingB::ComputeDataMetaInfo(const E13MetaSurface& surface,
                                             E13MetaInfo* out) const {
  constexpr u32 kBytesPerEntry = 256;
  const bool isLinear = HasMode(surface.swizzleMode, ModeLinear);
  // Linear surfaces drop the pipe flag, so that pipes becomes 1 and the alignment is a single
  // interleave.
  const u32 flags = isLinear ? surface.flags & ~kMetaPipeAligned : surface.flags;
  const u32 pipes = 1u << MetaXorBits(flags, surface.swizzleMode);
  // Without a block structure there is just one byte for each 256 bytes of data: 1 MiB needs 4096
  // bytes. This path returns before block, pitch and height are set, which is why the address
  // methods turn such surfaces away.
  if (isLinear || (flags & kMetaOneLine) != 0) {
    out->metaBlockBytes = out->baseAlign = interleaveBytes_ * pipes;
    out->metaSize = RoundUp(surface.dataSize / kBytesPerEntry, out->metaBlockBytes);
    return SurfAddrOk;
  }

  const u32 type = surface.resourceType, samples = std::max(surface.numSamples, 1u);
  const bool isLayered = IsLayered(type, surface.swizzleMode);
  const bool isVolume = IsVolumeBlocked(type, surface.swizzleMode);
  const u32 units = CountMetaUnits(flags);
  // Entries per block and sample, one byte each. Spreading over pipes or units raises the number
  // to a minimum per unit, with a ceiling that grows with the element.
  u32 entries = (isLayered ? 4096 : 65536) / samples;
  if (pipes > 1 || (flags & kMetaUnitAligned) != 0) {
    const u32 perUnit = (isLayered ? 1024 : 262144) * units;
    entries = std::min(std::max(perUnit, entries), 65536 * surface.bitsPerElement);
  }
  // The ceiling isn't a power of two for elements such as 96 bits, but the loop below doubles the
  // block until it holds exactly this many tiles.
  entries = std::bit_floor(entries);
  out->block = GetDataTile(surface, isVolume);
  // Doubles the smaller side each time to keep the block near a square or cube; a volume's depth
  // goes first while it is behind that side. From a flat tile of 8 x 8, 4096 entries take 12
  // doublings and give 512 x 512. On a tie the height grows first if there are mip levels,
  // otherwise the width.
  for (u32 grown = 1; grown < entries; grown *= 2) {
    BlockExtents& block = out->block;
    const bool prefersHeight = surface.numMipLevels > 1;
    const bool isHeight =
        block.height < block.width || (block.height == block.width && prefersHeight);
    u32& smaller = isHeight ? block.height : block.width;
    (isVolume && block.depth < smaller ? block.depth : smaller) *= 2;
  }
  out->metaBlockBytes = entries;
  LayOutMetaLevels(surface, out);

  // Samples beyond the fragment limit raise the alignment: 8 samples with a limit of 4 double it.
  // The slice size counts only the stored ones, while the full size counts them all.
  const u32 stored = std::min(samples, 1u << fragmentLimitLog2_);
  const u64 alignment = std::max({u64(interleaveBytes_) * units * pipes * (samples / stored),
                                  u64(entries), u64(SwizzleModeBlockBytes(surface.swizzleMode))});
  // Divides evenly, because LayOutMetaLevels rounds numSlices up to whole blocks.
  const u32 layers = out->numSlices / out->block.depth;
  out->baseAlign = u32(alignment);
  out->metaSize = RoundUp(u64(out->blocksPerSlice) * layers * entries * samples, alignment);
  out->sliceSize = u64(stored) * out->blocksPerSlice * entries;
  return SurfAddrOk;
}

// --- Addresses count half bytes. Above the entry stand the tile in its block, the sample, and the
// block. Tile bits also choose the pipe.

AddrEquation Engine13AddressingB::BuildMetaEquation(const E13MetaSurface& surface,
                                                    const E13MetaInfo& info,
                                                    const BlockExtents& tile, u32 entryLog2) const {
  constexpr u32 kBlockBits = 28;  // of the block's index
  AddrTerm coordinates[] = {
      {'x', i8(Log2(tile.width))}, {'y', i8(Log2(tile.height))}, {'z', i8(Log2(tile.depth))}};
  const u32 ends[] = {Log2(info.block.width), Log2(info.block.height), Log2(info.block.depth)};
  AddrEquation equation;
  equation.SetNumBits(entryLog2);
  const auto add = [&](AddrTerm term) {
    equation.SetNumBits(equation.GetNumBits() + 1);
    equation.GetBit(equation.GetNumBits() - 1).Insert(term);
  };
  // Takes one bit of x, y and z in turn, starting above the tile; an axis drops out once it
  // reaches the block's size. A mask block of 1024 x 512 gives x3 y3 x4 y4 up to y8 and x9, which
  // is 13 bits for its 8192 half bytes.
  for (bool hasMore = true; hasMore;) {
    hasMore = false;
    for (u32 i = 0; i < 3; ++i) {
      if (u32(coordinates[i].bit) >= ends[i]) continue;
      add(coordinates[i]);
      ++coordinates[i].bit;
      hasMore = true;
    }
  }
  const u32 tileEnd = equation.GetNumBits();
  for (u32 bit = 0; bit < Log2Small(std::max(surface.numSamples, 1u)); ++bit) add({'s', i8(bit)});
  for (u32 bit = 0; bit < kBlockBits; ++bit) add({'m', i8(bit)});

  // One more than the interleave's logarithm, because the equation counts half bytes.
  const u32 first = pipeInterleaveLog2_ + 1;
  const u32 pipes = MetaXorBits(surface.flags, surface.swizzleMode);
  // XORs the lowest tile bits into the pipe bits: with a 256-byte interleave, a mask's x3 goes
  // into bit 9 and y3 into bit 10. Sources stay below the first pipe bit, so no merged bit feeds
  // another, and targets stay within the tile bits.
  for (u32 i = 0; i < pipes && first + i < tileEnd && entryLog2 + i < first; ++i) {
    equation.GetBit(first + i).Merge(equation.GetBit(entryLog2 + i));
  }
  return equation;
}

// Shared by both directions, so that an address and its position go through the same equation. The
// tile has to be the one from which ComputeDataMetaInfo grew the block.
AddrEquation Engine13AddressingB::BuildDataMetaEquation(const E13MetaSurface& surface,
                                                        const E13MetaInfo& info) const {
  const bool isVolume = IsVolumeBlocked(surface.resourceType, surface.swizzleMode);
  return BuildMetaEquation(surface, info, GetDataTile(surface, isVolume), 1);
}

E13MetaAddr Engine13AddressingB::ComputeMetaAddr(const E13MetaSurface& surface,
                                                 const E13MetaInfo& info,
                                                 const AddrEquation& equation,
                                                 const E13MetaPosition& at, u32 pipeXor) const {
  const BlockExtents& block = info.block;
  // Numbers the blocks row by row, then layer by layer. ComputeDataMetaCoord takes this index
  // apart again, so the two must change together.
  const u32 index = (at.slice / block.depth * (info.height / block.height) + at.y / block.height) *
                        (info.pitch / block.width) +
                    at.x / block.width;
  const u64 value = equation.Evaluate(at.x, at.y, at.slice, at.sample, index);
  // Applied after the shift to bytes, as the interleave counts bytes. The remainder keeps the XOR
  // within the pipe bits.
  const u64 xorValue = u64(pipeXor % (1u << MetaXorBits(surface.flags, surface.swizzleMode)))
                       << pipeInterleaveLog2_;
  // The lowest bit selects the half of the byte: value 19 is byte 9, bit 4.
  return {(value >> 1) ^ xorValue, u32(value % 2) * 4};
}

u32 Engine13AddressingB::ComputeMaskMetaAddr(const E13MetaSurface& surface,
                                             const E13MetaPosition& at, u32 pipeXor,
                                             E13MetaAddr* out) const {
  E13MetaInfo info;
  const u32 result = ComputeMaskMetaInfo(surface, &info);
  if (result != SurfAddrOk) return result;
  E13MetaSurface mask = surface;
  mask.numSamples = 1;  // an entry describes them all
  *out = ComputeMetaAddr(surface, info, BuildMetaEquation(mask, info, kTile, 0), at, pipeXor);
  return SurfAddrOk;
}

u32 Engine13AddressingB::ComputeDepthMetaAddr(const E13MetaSurface& surface,
                                              const E13MetaPosition& at, u32 pipeXor,
                                              E13MetaAddr* out) const {
  // The block index knows only the base level's pitch and height and has no place for the origin
  // of another level.
  if (surface.numMipLevels >= 2) return SurfAddrNotImplemented;
  E13MetaInfo info;
  const u32 result = ComputeDepthMetaInfo(surface, &info);
  if (result != SurfAddrOk) return result;
  E13MetaSurface depth = surface;
  // As with masks, one entry serves all samples, so the equation gets no sample bits.
  depth.numSamples = 1;
  *out = ComputeMetaAddr(surface, info, BuildMetaEquation(depth, info, kTile, 3), at, pipeXor);
  return SurfAddrOk;
}

u32 Engine13AddressingB::ComputeDataMetaAddr(const E13MetaSurface& surface,
                                             const E13MetaPosition& at, u32 pipeXor,
                                             E13MetaAddr* out) const {
  if (surface.numMipLevels >= 2 || at.mipLevel >= 2 || (surface.flags & kMetaOneLine) != 0 ||
      HasMode(surface.swizzleMode, ModeLinear)) {
    return SurfAddrNotImplemented;
  }
  E13MetaInfo info;
  const u32 result = ComputeDataMetaInfo(surface, &info);
  if (result != SurfAddrOk) return result;
  *out = ComputeMetaAddr(surface, info, BuildDataMetaEquation(surface, info), at, pipeXor);
  return SurfAddrOk;
}

// The place of the first pixel that the byte describes
u32 Engine13AddressingB::ComputeDataMetaCoord(const E13MetaSurface& surface, u64 address,
                                              u32 pipeXor, E13MetaPosition* out) const {
  if (surface.numMipLevels >= 2 || (surface.flags & kMetaOneLine) != 0 ||
      HasMode(surface.swizzleMode, ModeLinear)) {
    return SurfAddrNotImplemented;
  }
  E13MetaInfo info;
  const u32 result = ComputeDataMetaInfo(surface, &info);
  if (result != SurfAddrOk) return result;
  // Has to match the XOR in ComputeMetaAddr, which is undone here before the address is turned
  // back into half bytes.
  const u64 xorValue = u64(pipeXor % (1u << MetaXorBits(surface.flags, surface.swizzleMode)))
                       << pipeInterleaveLog2_;
  const AddrEquation::Coordinates found =
      BuildDataMetaEquation(surface, info).Solve((address ^ xorValue) << 1, 0);
  // Splits the block index again: with 3 columns and 2 rows, index 7 is column 1, row 0, layer 1.
  // The solved x, y and z are added as the place within that block.
  const u32 columns = info.pitch / info.block.width, rows = info.height / info.block.height;
  *out = {.x = found.m % columns * info.block.width + found.x,
          .y = found.m / columns % rows * info.block.height + found.y,
          .slice = found.m / columns / rows * info.block.depth + found.z,
          .sample = found.s};
  return SurfAddrOk;
}

}  // namespace roz
