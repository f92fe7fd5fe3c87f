/*
 * Lays out tiled surfaces and computes element addresses for an engine whose element orders are
 * strings of coordinate bits instead of pattern tables. ComputeTiledSurfaceAddr first repeats the
 * whole layout, then forms the offset inside a block, folds higher bits into pipe and bank, and
 * finally adds the position of the block. GetMipOrigin serves both layout and addresses, so the
 * two agree on where a level lies. GetXorFields is the common source for the widths of the pipe
 * and bank fields, which alignment, slice XOR and folding must share. The chip class and
 * configuration must be set before any of these calls.
 */
#include "addressing/swizzling/engine13b_addressing.h"

#include <algorithm>
#include <bit>

#include "addressing/bit_math.h"
#include "addressing/element_format.h"
#include "platform/rounding.h"

namespace roz {
namespace {

// The bits of the block position start right above these: pieces of 256 bytes for pictures and of
// 1 KiB for volumes.
constexpr u32 kMicroBits = 8, kVolumeBits = 10;  // of the pieces that the orders describe
constexpr u32 kScreenFlags = kE13PlanarOnly | kE13Display;

// Sizes that are not a power of two are rounded down, so 12-byte elements count as 8 bytes and
// give 3. The surface needs at least 8 bits per element.
u32 GetElementLog2(const E13SurfaceInfoInput& surface) {
  return Log2(std::bit_floor(surface.bitsPerElement / 8));
}

// The offset that an order like "X0X1Y0" gives; it begins above the bytes of an element.
u32 EvaluateOrder(std::string_view order, u32 elementLog2, u32 x, u32 y, u32 z) {
  const u32 coordinates[] = {x, y, z};
  u32 offset = 0;
  // Two characters name one bit, lowest first, so a coordinate bit has a single digit. For
  // "X0X1Y0" with 4-byte elements and x = y = 1, X0 sets bit 2 and Y0 sets bit 4, which gives 20.
  // An empty order gives 0.
  for (u32 i = 0; i < order.size() / 2; ++i) {
    const u32 bit = coordinates[order[2 * i] - 'X'] >> (order[2 * i + 1] - '0') & 1;
    offset |= bit << (elementLog2 + i);
  }
  return offset;
}

}  // namespace

// --- Creation and modes

u32 Engine13AddressingB::GetChipClass(u32 family, u32 revision) {
  // Besides returning the class, this sets the two flags that GetModeBaseAlignment reads, so
  // alignments are right only after it has run.
  isEarly141_ = family == 141 && revision < 40;
  isEarly142_ = family == 142 && revision >= 1 && revision <= 130;
  return 8;
}

// Fields with an unknown code stay 0 here.
bool Engine13AddressingB::InitFromConfig(const SurfAddrCreateInput& in) {
  DecodeAddrConfig(in.addrConfig);
  // A value left at 0 becomes 17, so variable blocks range from 128 KiB to 1 MiB.
  varBlockLog2_ = std::clamp(in.varBlockLog2, 17u, 20u);
  BuildEquationTable();
  return true;
}

u64 Engine13AddressingB::ComputeMaxAlignment() const {
  return GetModeBaseAlignment(SwizzleMode64kSX);
}

Engine13AddressingB::XorFields Engine13AddressingB::GetXorFields(u32 swizzleMode) const {
  const u32 blockLog2 = SwizzleModeBlockLog2(swizzleMode);
  // The fields lie between the interleave and the end of the block. Pipes are served first and
  // banks get what is left: with an 8-bit interleave, 3 pipe bits and 4 bank bits, a 4 KiB block
  // has room for 4, so only 1 bank bit remains, while 64 KiB holds all 7. The inner min gives 0
  // instead of wrapping for smaller blocks.
  const u32 room = blockLog2 - std::min(blockLog2, pipeInterleaveLog2_);
  const u32 pipes = std::min(room, pipeCountLog2_ + engineCountLog2_);
  return {pipes, std::min(room - pipes, bankCountLog2_)};
}

u32 Engine13AddressingB::GetModeBaseAlignment(u32 swizzleMode) const {
  if (!HasMode(swizzleMode, ModePipeXor)) return 256;
  // These early revisions need the alignment of a full block.
  if (isEarly141_ || isEarly142_) return SwizzleModeBlockBytes(swizzleMode);
  const auto [pipes, banks] = GetXorFields(swizzleMode);
  // Otherwise the base need only keep the interleave, pipe and bank bits clear: 8 + 3 + 4 = 15
  // gives 32 KiB for a 64 KiB block.
  return 1u << std::min(SwizzleModeBlockLog2(swizzleMode), banks + pipes + pipeInterleaveLog2_);
}

bool Engine13AddressingB::UsesVolumePattern(u32 resourceType, u32 swizzleMode) const {
  return HasMode(swizzleMode, ModeKindVolume) ||
         (resourceType == kResource3d && HasMode(swizzleMode, ModeKindPlanar));
}

bool Engine13AddressingB::UsesPlanarPattern(u32 resourceType, u32 swizzleMode) const {
  return resourceType == kResource2d && HasMode(swizzleMode, ModeKindPlanar);
}

// For a 3-D resource exactly one of this and IsVolumeBlocked holds, and the two decide whether
// depth takes part in blocks and mip tails.
bool Engine13AddressingB::IsLayered(u32 resourceType, u32 swizzleMode) const {
  return resourceType == kResource2d ||
         (resourceType == kResource3d && !HasMode(swizzleMode, ModeKindDepth | ModeKindVolume));
}

bool Engine13AddressingB::IsVolumeBlocked(u32 resourceType, u32 swizzleMode) const {
  return resourceType == kResource3d && HasMode(swizzleMode, ModeKindDepth | ModeKindVolume);
}

// --- Layout. Mip levels stand in a rectangle beside or below the base level.

u32 Engine13AddressingB::ComputeTiledSurfaceInfo(const E13SurfaceInfoInput& in,
                                                 E13SurfaceInfoOutput* out) const {
  constexpr u32 kScreenPitchAlign = 32, kFixedXorAlign = 0x10000;
  const u32 mode = in.swizzleMode, type = in.resourceType;
  // The upper limit also protects the local array of levels below.
  if (in.numMipLevels == 0 || in.numMipLevels > kMaxMipLevels) return SurfAddrInvalidParams;
  u32 result = ComputeBlockDims(in.bitsPerElement, in.numFrags, type, mode, &out->block);
  if (result != SurfAddrOk) return result;
  const BlockExtents& block = out->block;
  const bool hasOneLevel = in.numMipLevels == 1;
  // Only blocks of 4 and 64 KiB have places for small levels.
  if (!hasOneLevel && !HasMode(mode, ModeBlock4K | ModeBlock64K)) return SurfAddrInvalidParams;

  u32 pitchAlign = block.width;
  if (type == kResource2d && hasOneLevel && in.numSamples < 2 && (in.flags & kScreenFlags) != 0) {
    pitchAlign = RoundUp(pitchAlign, kScreenPitchAlign);
  }
  out->pitch = RoundUp(in.width, pitchAlign);
  // A caller's pitch counts only without mip levels. If it is too small or not a multiple, the
  // layout is still completed with the computed pitch, and the error is returned at the end.
  if (hasOneLevel && in.pitchInElements != 0) {
    if (in.pitchInElements % pitchAlign == 0 && in.pitchInElements >= out->pitch) {
      out->pitch = in.pitchInElements;
    } else {
      result = SurfAddrInvalidParams;
    }
  }
  out->height = RoundUp(in.height, block.height);
  if ((in.flags & kE13SecondImage) != 0) {
    u32 heightAlign = 1;
    // Runs once pitch and height are known, because the output is handed on to the lookup of the
    // equation.
    const u32 second = ComputeSecondImage(in, out, &heightAlign);
    if (second != SurfAddrOk) return second;
    out->height = RoundUp(out->height, heightAlign);
  }
  out->numSlices = RoundUp(in.numSlices, block.depth);
  out->mipChainPitch = out->pitch;
  out->mipChainHeight = out->height;
  out->mipChainSlices = out->numSlices;
  out->mipChainDown = out->allInMipTail = false;
  out->firstMipInTail = in.numMipLevels;

  E13MipInfo levels[kMaxMipLevels];
  if (hasOneLevel) {
    levels[0] = {.pitch = out->pitch,
                 .height = out->height,
                 .numSlices = type == kResource3d ? out->numSlices : 1};
  } else {
    out->firstMipInTail = ComputeMipLevels(in, *out, levels);
    const u32 last = std::min(out->firstMipInTail, in.numMipLevels - 1);
    // The whole chain lies in the tail. Pitch and height shrink to the extents of the tail, but
    // the mipChain values keep the block-aligned ones from which the slice size is computed.
    if (last == 0) {
      const BlockExtents tail = ComputeMipTailDims(type, mode, block);
      out->pitch = tail.width;
      out->height = tail.height;
      out->numSlices = IsVolumeBlocked(type, mode) ? tail.depth : in.numSlices;
      out->mipChainDown = out->allInMipTail = true;
    } else {
      const BlockExtents blocks = {out->pitch / block.width, out->height / block.height,
                                   out->numSlices / block.depth};
      out->mipChainDown = GetMipChainDirection(type, mode, blocks) != ChainDirection::Right;
      // The chain adds half the base extent, rounded up: 5 rows of blocks grow by 3.
      u32 growth = ((out->mipChainDown ? blocks.height : blocks.width) + 1) / 2;
      // Level 3 starts behind level 2 in the same direction. With a base 2 blocks high, levels 1
      // and 2 stand in row 2 and level 3 in row 3, so one extra row would not be enough.
      if (growth == 1 && last > 2) growth = 2;
      (out->mipChainDown ? out->mipChainHeight : out->mipChainPitch) +=
          growth * (out->mipChainDown ? block.height : block.width);
    }
    for (u32 level = 0; level < in.numMipLevels; ++level) {
      const MipOrigin origin = GetMipOrigin(in, block, level);
      if (origin.isInvalid) return SurfAddrInvalidParams;
      const u64 row = u64(out->mipChainHeight / block.height) * origin.z + origin.y;
      levels[level].sliceBlockOffset = (row * (out->mipChainPitch / block.width) + origin.x)
                                       << SwizzleModeBlockLog2(mode);
      levels[level].mipTailOffset = origin.tailOffset;
    }
  }
  if (out->mipInfo != nullptr) {
    for (u32 level = 0; level < in.numMipLevels; ++level) {
      // The caller's equation index is carried over, since the assignment after it replaces the
      // whole entry.
      levels[level].equationIndex = out->mipInfo[level].equationIndex;
      out->mipInfo[level] = levels[level];
    }
  }
  out->sliceSize = u64(in.bitsPerElement / 8) * out->mipChainPitch * std::max(in.numFrags, 1u) *
                   out->mipChainHeight;
  out->surfaceSize = out->sliceSize * out->mipChainSlices;
  out->baseAlign = GetModeBaseAlignment(mode);
  if ((in.flags & kE13FixedXor) != 0) out->baseAlign = std::max(out->baseAlign, kFixedXorAlign);
  return result;
}

Engine13AddressingB::ChainDirection Engine13AddressingB::GetMipChainDirection(
    u32 resourceType, u32 swizzleMode, const BlockExtents& blocks) const {
  // The chain goes along the shorter side, which keeps the added area small; a square goes down.
  const bool isTall = blocks.width < blocks.height;
  if (IsVolumeBlocked(resourceType, swizzleMode) &&
      blocks.depth > std::max(blocks.width, blocks.height)) {
    return ChainDirection::Deeper;
  }
  return isTall ? ChainDirection::Right : ChainDirection::Down;
}

BlockExtents Engine13AddressingB::GetMipChainStep(ChainDirection direction, u32 level,
                                                  const BlockExtents& previous) {
  // Levels 1 and 3 move along the main direction and the others across it. Going down, level 1
  // stands below the base, level 2 to the right of level 1, level 3 below level 2, and the rest go
  // on to the right.
  const bool isAlong = level == 1 || level == 3;
  if (direction == (isAlong ? ChainDirection::Right : ChainDirection::Down)) {
    return {previous.width, 0, 0};
  }
  if (direction == ChainDirection::Deeper && !isAlong) return {0, 0, previous.depth};
  return {0, previous.height, 0};
}

// Sizes of the levels; returns the first one that shares a block.
u32 Engine13AddressingB::ComputeMipLevels(const E13SurfaceInfoInput& in,
                                          const E13SurfaceInfoOutput& out,
                                          E13MipInfo* levels) const {
  constexpr u32 kMicroBytes = 256;
  const bool isVolume = IsVolumeBlocked(in.resourceType, in.swizzleMode);
  const BlockExtents tail = ComputeMipTailDims(in.resourceType, in.swizzleMode, out.block);
  const BlockExtents& micro =
      (isVolume ? kVolumeMicroBlocks : kPictureMicroBlocks)[GetElementLog2(in)];
  const u32 elementBytes = in.bitsPerElement / 8;
  const bool isShallower = in.resourceType == kResource3d;
  const auto halve = [](u32 extent) { return extent / 2 + extent % 2; };

  BlockExtents size = {std::max(in.width, 1u), std::max(in.height, 1u),
                       isShallower ? std::max(in.numSlices, 1u) : 1};
  u32 firstInTail = in.numMipLevels;
  bool isMicro = false;
  u64 offset = 0;
  for (u32 level = 0; level < in.numMipLevels; ++level) {
    BlockExtents padded = size;
    // firstInTail starts at the number of levels, so this holds until the first level that fits
    // the tail, and that number is returned if none does.
    if (firstInTail > level) {
      const bool fits = size.width <= tail.width && size.height <= tail.height &&
                        (!isVolume || size.depth <= tail.depth);
      if (fits) {
        firstInTail = level;
        // From here on the sizes come from the tail, not from the image. With a tail of 64 by 128,
        // a level of 60 by 100 is listed as 64 by 128 and the next one as 32 by 64.
        padded = size = {tail.width, tail.height, isVolume ? tail.depth : size.depth};
      } else {
        PadExtentsToBlock(out.block, size, &padded);
      }
    }
    if (firstInTail <= level && !isMicro &&
        u64(elementBytes) * size.width * size.height * (isVolume ? size.depth : 1) <= kMicroBytes) {
      // Once a level needs no more than 256 bytes, it and the later ones keep the extents of a
      // micro block.
      isMicro = true;
      padded = size = {micro.width, micro.height, isVolume ? micro.depth : size.depth};
    }
    levels[level] = {.pitch = padded.width,
                     .height = padded.height,
                     .numSlices = padded.depth,
                     .levelOffset = offset};
    // This running sum follows the listed sizes from the base downwards; it is separate from
    // sliceBlockOffset, which comes from the position in the rectangle.
    offset += u64(elementBytes) * padded.width * padded.height * padded.depth;
    if (!isMicro) {
      size.width = halve(size.width);
      size.height = halve(size.height);
    }
    if (isShallower && !(isVolume && isMicro)) size.depth = halve(size.depth);
  }
  return firstInTail;
}

Engine13AddressingB::MipOrigin Engine13AddressingB::GetMipOrigin(const E13SurfaceInfoInput& in,
                                                                 const BlockExtents& block,
                                                                 u32 level) const {
  constexpr u8 kTailPositions[] = {128, 64, 32, 16, 8, 6, 5, 4, 3, 2, 1, 0};  // of 256 bytes
  const u32 mode = in.swizzleMode, blockLog2 = SwizzleModeBlockLog2(mode);
  const bool isVolume = IsVolumeBlocked(in.resourceType, mode);
  const BlockExtents tail = ComputeMipTailDims(in.resourceType, mode, block);
  const u32 depth = in.resourceType == kResource3d && isVolume ? in.numSlices : 1;

  MipOrigin origin;
  // The maximum stands for "no tail reached yet".
  u32 firstInTail = kMaxMipLevels;
  if (in.width <= tail.width && in.height <= tail.height && depth <= tail.depth) {
    firstInTail = 0;
  } else {
    BlockExtents blocks = {u32(DivideUp(in.width, block.width)),
                           u32(DivideUp(in.height, block.height)),
                           u32(DivideUp(depth, block.depth))};
    const ChainDirection direction = GetMipChainDirection(in.resourceType, mode, blocks);
    // Which of its extents a block halves for the tail depends on its size.
    const u32 widest = (isVolume ? blockLog2 % 3 != 1 : blockLog2 % 2 != 0) ? 2 : 1;
    const u32 tallest = (isVolume ? blockLog2 % 3 != 0 : blockLog2 % 2 == 0) ? 2 : 1;
    const u32 deepest = isVolume && blockLog2 % 3 != 2 ? 2 : 1;
    // The step is added before the test, so the first level of the tail gets an origin of its own,
    // and the loop ends there so that later levels share it. A base of 4 by 4 blocks of 64 KiB
    // puts level 1 at (0, 4), level 2 at (2, 4) and everything from level 3 at (2, 5).
    for (u32 i = 1; i <= level && firstInTail == kMaxMipLevels; ++i) {
      const BlockExtents step = GetMipChainStep(direction, i, blocks);
      origin.x += step.width;
      origin.y += step.height;
      origin.z += step.depth;
      if (blocks.width <= widest && blocks.height <= tallest && blocks.depth <= deepest) {
        firstInTail = i;
      }
      blocks = {DivideUp(blocks.width, 2), DivideUp(blocks.height, 2), DivideUp(blocks.depth, 2)};
    }
  }
  if (level < firstInTail) return origin;
  // Smaller blocks enter the table further on: the first tail level of a 64 KiB block lies at 128
  // * 256 = 32768, that of a 4 KiB block at entry 4, or 2048. That leaves 12 and 8 places, and a
  // level past the end is invalid.
  const u32 position = level - firstInTail + 16 - blockLog2;
  if (position >= std::size(kTailPositions)) {
    origin.isInvalid = true;
  } else {
    origin.tailOffset = kTailPositions[position] * 256u;
  }
  return origin;
}

// Both pictures must start at the same pipe and bank, or the second one gets a swizzle.
u32 Engine13AddressingB::ComputeSecondImage(const E13SurfaceInfoInput& in,
                                            E13SurfaceInfoOutput* out, u32* heightAlign) const {
  const i32 index = GetEquationIndex(in, *out);
  if (index < 0) return SurfAddrError;
  // Without a pipe XOR no extra alignment is needed, and the swizzle of the second image is left
  // untouched.
  if (!HasMode(in.swizzleMode, ModePipeXor)) return SurfAddrOk;
  const auto [pipes, banks] = GetXorFields(in.swizzleMode);
  // The number of the highest row bit inside a micro block; the lines below derive the highest row
  // bits that affect pipe and bank.
  const u32 microRows = Log2(kPictureMicroBlocks[GetElementLog2(in)].height) - 1;
  const u32 pipeRows = pipes > 0 ? pipes + microRows : 0;
  const u32 bankRows = banks > 0 ? DivideUp(pipes, 2) + microRows + banks : 0;
  const u32 rows = std::max(pipeRows, bankRows);
  // If these bits lie within the block, aligning to the block height is enough. With micro blocks
  // 8 rows high, 64 KiB, 3 pipe and 4 bank bits, the bank reaches row bit 2 + 2 + 4 = 8 against 6
  // in the block, so the height is aligned to 256.
  if (rows <= (SwizzleModeBlockLog2(in.swizzleMode) - 8) / 2 + microRows) return SurfAddrOk;
  *heightAlign = 1u << rows;

  u32 swizzle = 0;
  // An odd number of aligned units means that the second image starts with that row bit set, and
  // the swizzle makes up for it. In the example above, 1080 rows become 5 units, and the bank case
  // sets bit 3.
  if (RoundUp(in.height, *heightAlign) / *heightAlign % 2 != 0) {
    if (pipeRows == rows) swizzle |= 1u << 1;
    if (bankRows == rows) swizzle |= 1u << (pipes | 1);
  }
  if (out->secondImage != nullptr) out->secondImage->secondImageSwizzle = swizzle;
  return SurfAddrOk;
}

// --- Addresses

u64 Engine13AddressingB::GetPictureOffset(const E13AddrInput& in) const {
  const u32 mode = in.surface.swizzleMode, elementLog2 = GetElementLog2(in.surface);
  const u32 fragments = std::max(in.surface.numFrags, 1u);
  if (HasMode(mode, ModeKindDepth)) {
    u64 index = Interleave2(in.y, in.x, 13);
    // For 1- and 4-byte elements, x and y swap roles above the lowest 6 or 4 bits.
    if (elementLog2 == 0 || elementLog2 == 2) {
      const u32 half = (6 - elementLog2) / 2;
      index = u64(Interleave2(in.x >> half, in.y >> half, 9)) << (6 - elementLog2) |
              Interleave2(in.y, in.x, half);
    }
    // Samples of one pixel lie next to each other in this kind, below the coordinate bits. The OR
    // needs a power of two as the fragment count and a sample below it.
    return (index * fragments | (fragments > 1 ? in.sample : 0)) << elementLog2;
  }
  const BlockExtents& micro = kPictureMicroBlocks[elementLog2];
  const u64 offset = EvaluateOrder(GetPictureOrder(in.surface.resourceType, mode, elementLog2),
                                   elementLog2, in.x, in.y, 0) |
                     u64(Interleave2(in.x / micro.width, in.y / micro.height, 12)) << kMicroBits;
  // In the other kinds each sample has its own part of the block: 4 fragments in 64 KiB put the
  // sample number at bit 14.
  const u32 sampleBit = SwizzleModeBlockLog2(mode) - Log2Small(fragments);
  const u64 sample = fragments > 1 ? u64(in.sample) << sampleBit : 0;
  // With a surface XOR the bits above the block are kept, because FoldPipesAndBanks still needs
  // them.
  return HasSurfaceXor(mode) ? sample ^ offset : sample | offset % (u64{1} << sampleBit);
}

u64 Engine13AddressingB::GetVolumeOffset(const E13AddrInput& in) const {
  const u32 elementLog2 = GetElementLog2(in.surface);
  const BlockExtents& piece = kVolumeBlocks1K[elementLog2];
  const u32 x = in.x / piece.width, y = in.y / piece.height, z = in.slice / piece.depth;
  u64 pieces = 0;
  for (u32 i = 0; i < 8; ++i) {
    // Each group of three bits holds z lowest, then y, then x, so a piece at x = 1, y = 0, z = 1
    // has number 5.
    pieces |= u64((x >> i & 1) << 2 | (y >> i & 1) << 1 | (z >> i & 1)) << 3 * i;
  }
  const std::string_view order =
      GetVolumeOrder(in.surface.resourceType, in.surface.swizzleMode, elementLog2);
  return EvaluateOrder(order, elementLog2, in.x, in.y, in.slice) | pieces << kVolumeBits;
}

u32 Engine13AddressingB::GetSliceXor(u32 slice, const XorFields& fields) const {
  // Reversal makes neighbouring slices differ in the highest pipe bit first. With 3 pipe and 4
  // bank bits, slice 1 gives 4 and slice 8 gives 64.
  return ReverseBits(slice >> fields.pipeBits, fields.bankBits) << fields.pipeBits |
         ReverseBits(slice, fields.pipeBits);
}

// The bits above pipe and bank also choose them, and so do the slice and the surface.
bool Engine13AddressingB::FoldPipesAndBanks(const E13AddrInput& in, u64* offset) const {
  const u32 mode = in.surface.swizzleMode;
  const XorFields fields = GetXorFields(mode);
  const u32 first = pipeInterleaveLog2_, bankFirst = first + fields.pipeBits;
  const bool isLayered = IsLayered(in.surface.resourceType, mode);
  // Modes without a surface XOR must not let the position of the block affect pipe and bank, so
  // those bits go before folding.
  if (!HasSurfaceXor(mode)) *offset %= u64{1} << SwizzleModeBlockLog2(mode);

  const auto fold = [&](u32 position, u32 count) -> u64 {
    const u32 above = u32(*offset >> position);
    return isLayered ? FoldReverse(above, count) : FoldReverse2(above, count);
  };
  // Both folds read the unchanged offset; writing the pipe back before the bank is computed would
  // change what follows from it.
  const u64 pipe = fold(first, fields.pipeBits), bank = fold(bankFirst, fields.bankBits);
  const u32 end = bankFirst + fields.bankBits;
  *offset = *offset >> end << end | bank << bankFirst | pipe << first | *offset % (u64{1} << first);

  if (isLayered && HasSurfaceXor(mode) && in.surface.numFrags < 2) {
    *offset ^= u64(GetSliceXor(in.slice, fields)) << first;
  }
  // The value must fit the fields, so with 3 + 4 bits at most 127. The caller turns false into an
  // error for invalid parameters.
  if (in.pipeBankXor >> (fields.pipeBits + fields.bankBits) != 0) return false;
  *offset ^= u64(in.pipeBankXor) << first;
  return true;
}

u32 Engine13AddressingB::ComputeTiledSurfaceAddr(const E13AddrInput& in, u64* address) const {
  const E13SurfaceInfoInput& surface = in.surface;
  const u32 mode = surface.swizzleMode, type = surface.resourceType;
  E13MipInfo levels[kMaxMipLevels];
  E13SurfaceInfoOutput info;
  info.mipInfo = levels;
  const u32 result = ComputeTiledSurfaceInfo(surface, &info);
  if (result != SurfAddrOk) return result;
  const bool isLayered = IsLayered(type, mode);
  const u32 elementLog2 = GetElementLog2(surface);
  // Layered depth modes have no order for 16-byte elements; in the other kinds an empty string
  // marks a missing combination.
  const bool hasOrder = HasMode(mode, ModeKindDepth)
                            ? !isLayered || elementLog2 < 4
                            : !(isLayered ? GetPictureOrder(type, mode, elementLog2)
                                          : GetVolumeOrder(type, mode, elementLog2))
                                   .empty();
  if (HasMode(mode, ModeLinear) || !hasOrder || in.mipLevel >= surface.numMipLevels ||
      (in.pipeBankXor != 0 && !HasMode(mode, ModePipeXor))) {
    return SurfAddrInvalidParams;
  }
  const BlockExtents& block = info.block;
  const MipOrigin origin =
      surface.numMipLevels > 1 ? GetMipOrigin(surface, block, in.mipLevel) : MipOrigin{};

  // The tail offset is added before folding, so it takes part in the choice of pipe and bank.
  u64 offset = (isLayered ? GetPictureOffset(in) : GetVolumeOffset(in)) + origin.tailOffset;
  if (HasMode(mode, ModePipeXor) && !FoldPipesAndBanks(in, &offset)) return SurfAddrInvalidParams;

  const u64 row = u64(in.slice / block.depth + origin.z) * (info.mipChainHeight / block.height) +
                  origin.y + in.y / block.height;
  const u64 index = row * (info.mipChainPitch / block.width) + origin.x + in.x / block.width;
  // The offset can still carry coordinate bits above the block, which the index already accounts
  // for, so only the remainder is used.
  const u32 blockLog2 = SwizzleModeBlockLog2(mode);
  *address = index << blockLog2 | offset % (u64{1} << blockLog2);
  return SurfAddrOk;
}

// --- XOR values

u32 Engine13AddressingB::ComputePipeBankXor(const E13PipeBankXorInput& in) const {
  constexpr u8 kBanksOf16[] = {0, 7, 4, 3, 8, 15, 12, 11, 1, 6, 5, 2, 9, 14, 13, 10};
  constexpr u8 kBanksOf16Wide[] = {0, 7, 8, 15, 4, 3, 12, 11, 1, 6, 9, 14, 5, 2, 13, 10};
  const auto [pipes, banks] = GetXorFields(in.swizzleMode);
  if (banks == 0) return 0;
  const u32 bits = (in.flags & kE13SampleMask) != 0
                       ? SampleMaskElementBits(in.numSamples, in.numFrags)
                       : GetFormatInfo(in.format).bitsPerElement;
  const u32 index = in.surfaceIndex % (1u << banks);
  // Without 16 banks, the index is multiplied by an odd step, which reaches each bank once before
  // repeating: 3 bank bits give step 3 and the order 0, 3, 6, 1, 4, 7, 2, 5.
  const u32 bank = banks == 4 ? (bits <= 32 ? kBanksOf16 : kBanksOf16Wide)[index]
                              : std::max((1u << (banks - 1)) - 1, 1u) * index % (1u << banks);
  return bank << pipes;
}

u32 Engine13AddressingB::ComputeSlicePipeBankXor(u32 swizzleMode, u32 basePipeBankXor,
                                                 u32 slice) const {
  // The base value and the slice value share one field layout, so a plain XOR joins them.
  return basePipeBankXor ^ GetSliceXor(slice, GetXorFields(swizzleMode));
}

u64 Engine13AddressingB::ComputeSubresourceOffset(const E13SubresourceInput& in) const {
  const u64 xorValue = u64(ComputeSlicePipeBankXor(in.swizzleMode, in.basePipeBankXor, in.slice))
                       << pipeInterleaveLog2_;
  // Subtracting the XOR value prepares the result for a base address that already contains it.
  // With a tail offset of 0x100 and an XOR of 0x300 the last part is 0x200 - 0x300; it wraps as
  // unsigned, and adding the 0x300 in the base gives the intended 0x200.
  return in.slice * in.sliceSize + in.sliceOffset + (in.tailOffset ^ xorValue) - xorValue;
}

}  // namespace roz
