/*
 * Lays out surfaces in swizzled blocks and computes the address of an element in them.
 * ComputeTiledSurfaceInfo picks one of two layouts: rows of 256-byte blocks, or larger blocks in
 * which small mip levels may share a tail. ComputeTiledSurfaceAddr runs that layout again for each
 * call, then combines the offset inside the block, the block's index, the slice and the level. The
 * equation table built during initialization serves both the addresses and the placement of a
 * second image, so InitFromConfig has to succeed first.
 */
#include "addressing/swizzling/engine13_addressing.h"

#include <algorithm>
#include <bit>

#include "addressing/bit_math.h"
#include "platform/rounding.h"

namespace roz {

u32 Engine13Addressing::GetChipClass(u32 family, u32 revision) { return 9; }

bool Engine13Addressing::InitFromConfig(const SurfAddrCreateInput& in) {
  if (!DecodeAddrConfig(in.addrConfig)) return false;
  BuildEquationTable();
  return true;
}

u64 Engine13Addressing::ComputeMaxAlignment() const {
  return SwizzleModeBlockBytes(SwizzleMode64kSX);
}

bool Engine13Addressing::UsesVolumePattern(u32, u32 swizzleMode) const {
  return HasMode(swizzleMode, ModeKindVolume);
}

bool Engine13Addressing::UsesPlanarPattern(u32, u32 swizzleMode) const {
  return HasMode(swizzleMode, ModeKindPlanar);
}

// Layered surfaces keep their slice count across mip levels. Only 3D resources in a volume or
// planar mode shrink in depth as well.
bool Engine13Addressing::IsLayered(u32 resourceType, u32 swizzleMode) const {
  return resourceType != kResource3d || !HasMode(swizzleMode, ModeKindVolume | ModeKindPlanar);
}

bool Engine13Addressing::IsVolumeBlocked(u32 resourceType, u32 swizzleMode) const {
  return !IsLayered(resourceType, swizzleMode);
}

// --- Layout

u32 Engine13Addressing::ComputeTiledSurfaceInfo(const E13SurfaceInfoInput& in,
                                                E13SurfaceInfoOutput* out) const {
  // The upper limit also protects the fixed arrays of levels here and in ComputeBlockLayout.
  if (in.numMipLevels == 0 || in.numMipLevels > kMaxMipLevels) return SurfAddrInvalidParams;
  const u32 result = ComputeBlockDims(in.bitsPerElement, in.numFrags, in.resourceType,
                                      in.swizzleMode, &out->block);
  if (result != SurfAddrOk) return result;
  out->mipChainPitch = out->mipChainHeight = out->mipChainSlices = 0;
  out->mipChainDown = out->allInMipTail = false;
  // The level count stands for "no tail". ComputeBlockLayout relies on this default when no level
  // fits into one.
  out->firstMipInTail = in.numMipLevels;

  // Levels are built locally and copied only on success. A failed layout thus leaves the caller's
  // mipInfo alone, and the equation index it already holds survives the copy.
  E13MipInfo levels[kMaxMipLevels];
  const u32 laidOut = HasMode(in.swizzleMode, ModeBlock256B) ? ComputeRowLayout(in, out, levels)
                                                             : ComputeBlockLayout(in, out, levels);
  if (laidOut != SurfAddrOk || out->mipInfo == nullptr) return laidOut;
  for (u32 level = 0; level < in.numMipLevels; ++level) {
    levels[level].equationIndex = out->mipInfo[level].equationIndex;
    out->mipInfo[level] = levels[level];
  }
  return SurfAddrOk;
}

// Blocks of 256 bytes: the levels stand below each other, all as wide as the first.
u32 Engine13Addressing::ComputeRowLayout(const E13SurfaceInfoInput& in, E13SurfaceInfoOutput* out,
                                         E13MipInfo* levels) const {
  out->baseAlign = SwizzleModeBlockBytes(in.swizzleMode);
  out->pitch = RoundUp(in.width, out->block.width);
  out->height = RoundUp(in.height, out->block.height);
  out->numSlices = in.numSlices;
  out->sliceSize = 0;
  for (u32 level = 0; level < in.numMipLevels; ++level) {
    E13MipInfo& info = levels[level];
    info.pitch = out->pitch;
    info.height = RoundUp(GetLevelExtent(in.height, level), out->block.height);
    info.numSlices = 1;
    // At this point sliceSize is the sum of the levels above, which is where this one starts in a
    // slice. If level 0 takes 16384 bytes and there are 2 slices, level 1 has a sliceBlockOffset
    // of 16384 and a levelOffset of 32768.
    info.sliceBlockOffset = out->sliceSize;
    info.levelOffset = out->sliceSize * in.numSlices;
    out->sliceSize += u64(in.bitsPerElement / 8) * info.pitch * info.height;
  }
  out->surfaceSize = out->sliceSize * out->numSlices;
  return SurfAddrOk;
}

// The small levels share the first block. Behind it stand the others, the smallest first.
u32 Engine13Addressing::ComputeBlockLayout(const E13SurfaceInfoInput& in, E13SurfaceInfoOutput* out,
                                           E13MipInfo* levels) const {
  const BlockExtents& block = out->block;
  const u64 blockBytes = SwizzleModeBlockBytes(in.swizzleMode),
            elementBytes = in.bitsPerElement / 8;
  u32 heightFactor = 1;
  if ((in.flags & kE13SecondImage) != 0) {
    u32 swizzle = 0;
    const u32 result = ComputeSecondImage(in, block.height, &heightFactor, &swizzle);
    if (result != SurfAddrOk) return result;
    if (out->secondImage != nullptr) out->secondImage->secondImageSwizzle = swizzle;
  }
  out->baseAlign = u32(blockBytes);
  out->pitch = RoundUp(in.width, block.width);
  // heightFactor is above 1 only if a second image needs more rows than one block to start at the
  // same pipes.
  out->height = RoundUp(in.height, block.height * heightFactor);
  out->numSlices = RoundUp(in.numSlices, block.depth);

  const bool isVolume = in.resourceType == kResource3d;
  // A single level never uses a tail, and only this path counts the fragments into the size.
  if (in.numMipLevels == 1) {
    out->sliceSize = elementBytes * out->pitch * out->height * std::max(in.numFrags, 1u);
    out->surfaceSize = out->sliceSize * out->numSlices;
    levels[0] = {
        .pitch = out->pitch, .height = out->height, .numSlices = isVolume ? out->numSlices : 1};
    return SurfAddrOk;
  }

  const bool isLayered = IsLayered(in.resourceType, in.swizzleMode);
  const bool hasTail = !HasMode(in.swizzleMode, ModeLinear);
  const BlockExtents tail = ComputeMipTailDims(in.resourceType, in.swizzleMode, block);
  u64 sizes[kMaxMipLevels];
  out->sliceSize = 0;
  for (u32 level = 0; level < in.numMipLevels; ++level) {
    const BlockExtents size = {GetLevelExtent(in.width, level), GetLevelExtent(in.height, level),
                               isLayered ? 1 : GetLevelExtent(in.numSlices, level)};
    // Later levels are no larger, so the first one that fits takes the rest with it into the tail.
    // The tail costs one block per layer of blocks, hence a share of blockBytes / block.depth for
    // each slice.
    if (hasTail && size.width <= tail.width && size.height <= tail.height &&
        (isLayered || size.depth <= tail.depth)) {
      out->firstMipInTail = level;
      out->sliceSize += blockBytes / block.depth;
      break;
    }
    BlockExtents padded;
    PadExtentsToBlock(block, size, &padded);
    levels[level] = {.pitch = padded.width, .height = padded.height, .numSlices = padded.depth};
    sizes[level] = elementBytes * padded.width * padded.height;
    out->sliceSize += sizes[level];
  }
  out->surfaceSize = out->sliceSize * out->numSlices;
  out->allInMipTail = out->firstMipInTail == 0;

  // Offsets are handed out from the smallest level outside the tail up to level 0. With one slice,
  // 64 KiB blocks of depth 1 and levels of 256 and 64 KiB before the tail, the tail stands at 0,
  // level 1 at 64 KiB and level 0 at 128 KiB. levelOffset counts the slices of the whole surface,
  // sliceBlockOffset only one layer of blocks.
  const bool isTailUsed = out->firstMipInTail < in.numMipLevels;
  u64 levelOffset = isTailUsed ? out->numSlices / block.depth * blockBytes : 0;
  u64 sliceBlockOffset = isTailUsed ? blockBytes : 0;
  for (u32 level = out->firstMipInTail; level-- > 0;) {
    levels[level].levelOffset = levelOffset;
    levels[level].sliceBlockOffset = sliceBlockOffset;
    levelOffset += sizes[level] * out->numSlices;
    sliceBlockOffset += sizes[level] * block.depth;
  }
  return PlaceTailLevels(in, *out, tail, levels) ? SurfAddrOk : SurfAddrInvalidParams;
}

bool Engine13Addressing::PlaceTailLevels(const E13SurfaceInfoInput& in,
                                         const E13SurfaceInfoOutput& out, BlockExtents tail,
                                         E13MipInfo* levels) const {
  constexpr u32 kUnit = 256, kFirstDoubling = 7;  // positions below are a unit apart
  const bool isLayered = IsLayered(in.resourceType, in.swizzleMode);
  // Rounds odd element sizes down to a power of two for the table: 12 bytes use the entry for 8.
  const u32 elementLog2 = Log2(std::bit_floor(in.bitsPerElement / 8));
  const BlockExtents& least = (isLayered ? kPictureMicroBlocks : kVolumeMicroBlocks)[elementLog2];

  u32 blockLog2 = SwizzleModeBlockLog2(in.swizzleMode);
  // A volume block gives up a third of its bits above 8 to depth, rounded down, so 16 becomes 14.
  if (!isLayered) blockLog2 -= (blockLog2 - 8) / 3;
  // The first tail level takes the highest position and the last possible one position 0. A
  // layered 64 KiB block has 16 - 4 = 12 positions, and position 11 starts at 16 << 11 = 32768,
  // half the block. Below position 7 the starts are 256 bytes apart, so 6 is at 1536 and 7 at
  // 2048.
  const u32 positions = blockLog2 < 12 ? (1u << (blockLog2 - 9)) + 1 : blockLog2 - 4;
  for (u32 level = out.firstMipInTail; level < in.numMipLevels; ++level) {
    const u32 inTail = level - out.firstMipInTail;
    // More levels than positions make the whole layout fail with SurfAddrInvalidParams.
    if (inTail >= positions) return false;
    const u32 position = positions - 1 - inTail;
    const u32 offset = position < kFirstDoubling ? position * kUnit : 16u << position;
    // The bits of the offset above the lowest 8 alternate between y and x, counted in micro
    // blocks. An offset of 256 sets bit 8 alone and so moves the level in y only.
    const auto bit = [=](u32 index) { return offset >> index; };
    levels[level] = {.pitch = tail.width,
                     .height = tail.height,
                     .numSlices = tail.depth,
                     .levelOffset = offset,
                     .mipTailOffset = offset,
                     .mipTailX = least.width * PackBits(bit(15), bit(13), bit(11), bit(9)),
                     .mipTailY = least.height * PackBits(bit(14), bit(12), bit(10), bit(8))};
    // No level gets less than a micro block, however small its extents are.
    tail.width = std::max(tail.width / 2, least.width);
    tail.height = std::max(tail.height / 2, least.height);
    tail.depth = isLayered ? 1 : std::max(tail.height / 2, least.depth);
  }
  return true;
}

// Both pictures must start at the same pipes: with rows that no pipe bit depends on, or with a
// swizzle for the second one.
u32 Engine13Addressing::ComputeSecondImage(const E13SurfaceInfoInput& in, u32 blockHeight,
                                           u32* heightFactor, u32* swizzle) const {
  // Without a surface XOR the caller's defaults stay: a factor of 1 and no swizzle.
  if (!HasSurfaceXor(in.swizzleMode)) return SurfAddrOk;
  E13SurfaceInfoOutput none;
  const i32 index = GetEquationIndex(in, none);
  if (index < 0) return SurfAddrInvalidParams;
  const SwizzleEquation* equations;
  GetEquationTable(&equations);
  const SwizzleEquation& equation = equations[index];

  // Finds the highest y bit among the second terms from the pipe interleave on, and the address
  // bit it belongs to. The search ends at the first address bit without such a term.
  u32 highest = 0, position = 0;
  for (u32 i = pipeInterleaveLog2_; i < equation.numBits && equation.xor1[i].isValid; ++i) {
    const EquationTerm& term = equation.xor1[i];
    if (term.channel != EquationTerm::kY || term.bit <= highest) continue;
    highest = term.bit;
    position = i;
  }
  const u32 rows = 1u << highest;
  // Blocks taller than this already start at a multiple of twice the rows, which leaves that y bit
  // 0.
  if (blockHeight > rows) return SurfAddrOk;
  *heightFactor = rows / blockHeight;
  // If the second image starts where the highest y bit is set, the swizzle flips the address bit
  // it feeds. With 128 rows, a height of 300 is padded to 384, where bit 7 is set; 256 needs no
  // swizzle.
  if ((RoundUp(in.height, rows) & rows) != 0) *swizzle = 1u << (position - pipeInterleaveLog2_);
  return SurfAddrOk;
}

// --- Addresses

u32 Engine13Addressing::ComputeTiledSurfaceAddr(const E13AddrInput& in, u64* address) const {
  E13SurfaceInfoInput surface = in.surface;
  // Counts and extents of 0 are read as 1.
  for (u32* value : {&surface.width, &surface.height, &surface.numSlices, &surface.numMipLevels,
                     &surface.numSamples, &surface.numFrags}) {
    *value = std::max(*value, 1u);
  }
  E13MipInfo levels[kMaxMipLevels];
  E13SurfaceInfoOutput info;
  info.mipInfo = levels;
  const u32 result = ComputeTiledSurfaceInfo(surface, &info);
  if (result != SurfAddrOk) return result;
  if (in.mipLevel >= surface.numMipLevels || !std::has_single_bit(surface.bitsPerElement)) {
    return SurfAddrInvalidParams;
  }
  const u32 mode = surface.swizzleMode, type = surface.resourceType;
  const u32 elementLog2 = Log2(surface.bitsPerElement / 8), blockLog2 = SwizzleModeBlockLog2(mode);
  const BlockExtents& block = info.block;
  const E13MipInfo& level = levels[surface.numFrags < 2 ? in.mipLevel : 0];
  // Blocks are numbered row by row. With blocks of 128x128 and a pitch of 512, x = 10 and y = 130
  // give 1 * 4 + 0 = 4. The cast keeps the product from wrapping at 32 bits.
  const u64 blockIndex =
      u64(in.y / block.height) * (level.pitch / block.width) + in.x / block.width;
  // One layer of blocks holds block.depth slices of the whole mip chain, so the level is added
  // through sliceBlockOffset and not through levelOffset.
  const u64 sliceOffset = in.slice / block.depth * info.sliceSize * block.depth;
  u32 xorValue = 0;
  if (HasMode(mode, ModePipeXor)) {
    // Evaluated as remainder, shift, then mask. With 4 pipes and an interleave of 256 bytes, 6
    // becomes 2 and then 512. The mask keeps the XOR from reaching into another block.
    xorValue =
        in.pipeBankXor % (1u << pipeCountLog2_) << pipeInterleaveLog2_ & ((1u << blockLog2) - 1);
  }

  u32 inBlock;
  // The equations have no sample coordinate, so surfaces with several fragments evaluate the
  // pattern row directly.
  if (surface.numFrags >= 2) {
    const SwizzlePattern row = SelectPatternRow(type, mode, elementLog2, surface.numFrags);
    if (row.empty()) return SurfAddrInvalidParams;
    inBlock = EvaluatePatternRow(row, blockLog2, in.x, in.y, in.slice, in.sample);
  } else {
    const i32 index = FindEquation(type, mode, elementLog2);
    if (index < 0) return SurfAddrInvalidParams;
    const SwizzleEquation* equations;
    GetEquationTable(&equations);
    const bool isRow = HasMode(mode, ModeBlock256B);
    // Adding the tail position to the coordinates lets the same equation find a level inside the
    // shared block. x is shifted because the equation counts it in bytes.
    inBlock = EvaluateEquation(equations[index], (in.x + level.mipTailX) << elementLog2,
                               in.y + level.mipTailY, isRow ? 0 : in.slice + level.mipTailZ);
  }
  *address =
      (inBlock ^ xorValue) + (blockIndex << blockLog2) + sliceOffset + level.sliceBlockOffset;
  return SurfAddrOk;
}

u32 Engine13Addressing::GetPipeXorBits(u32 swizzleMode) const {
  if (!HasSurfaceXor(swizzleMode)) return 0;
  // The XOR can only touch address bits between the pipe interleave and the block size: 64 KiB
  // blocks with an interleave of 256 bytes leave 8, and fewer are used if pipes and engines need
  // fewer.
  return std::min(SwizzleModeBlockLog2(swizzleMode) - pipeInterleaveLog2_,
                  pipeCountLog2_ + engineCountLog2_);
}

u32 Engine13Addressing::ComputePipeBankXor(const E13PipeBankXorInput& in) const {
  // Successive surfaces cycle through the possible values: with 2 bits, index 5 gives 1.
  return in.surfaceIndex % (1u << GetPipeXorBits(in.swizzleMode));
}

u32 Engine13Addressing::ComputeSlicePipeBankXor(u32 swizzleMode, u32 basePipeBankXor,
                                                u32 slice) const {
  if (!HasSurfaceXor(swizzleMode)) return 0;
  // Reversing the slice makes neighbouring slices differ in the highest XOR bit. With 3 bits,
  // slices 1, 2 and 3 give 4, 2 and 6, so a base of 1 becomes 5 for slice 1.
  return basePipeBankXor ^ ReverseBits(slice, GetPipeXorBits(swizzleMode));
}

u64 Engine13Addressing::ComputeSubresourceOffset(const E13SubresourceInput& in) const {
  return in.slice * in.sliceSize + in.sliceOffset;
}

}  // namespace roz
