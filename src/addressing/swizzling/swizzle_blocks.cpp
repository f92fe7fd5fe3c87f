/*
 * Computes block dimensions in elements and prepares requests for the choice of a mode.
 * ComputeBlockDims takes a small block from the tables by element size and doubles its sides until
 * the block size is reached, and ComputeMipTailDims takes back the last doubling.
 * PadExtentsToBlock rounds a surface up to such dimensions. PrepareModeRequest and
 * RemoveLargeBlocks bring the caller's input and limits into the form that the choice works with.
 */
#include <algorithm>
#include <bit>

#include "addressing/bit_math.h"
#include "addressing/element_format.h"
#include "addressing/swizzling/swizzle_mode_addressing.h"
#include "platform/rounding.h"

namespace roz {

// Indexed by log2 of the bytes per element. The product stays at 256 bytes: 16x16 of 1 byte, 8x8
// of 4, 4x4 of 16.
constinit const BlockExtents kPictureMicroBlocks[5] = {{16, 16}, {16, 8}, {8, 8}, {8, 4}, {4, 4}};
constinit const BlockExtents kVolumeMicroBlocks[5] = {
    {8, 4, 8}, {4, 4, 8}, {4, 4, 4}, {4, 2, 4}, {2, 2, 4}};
constinit const BlockExtents kVolumeBlocks1K[5] = {
    {16, 8, 8}, {8, 8, 8}, {8, 8, 4}, {8, 4, 4}, {4, 4, 4}};

u32 SampleMaskElementBits(u32 samples, u32 fragments) {
  samples = std::max(samples, 1u);
  if (fragments == 0) fragments = samples;
  u32 bits = Log2Small(fragments);  // that name a fragment
  if (samples > fragments) ++bits;  // and one for "none"
  // Three bits are widened to four: 8 samples with 4 fragments need 2 + 1 bits, so the element has
  // 4 * 8 = 32.
  if (bits == 3) bits = 4;
  return std::max(bits * samples, 8u);
}

u64 PadExtentsToBlock(const BlockExtents& block, const BlockExtents& surface,
                      BlockExtents* padded) {
  *padded = {RoundUp(surface.width, block.width), RoundUp(surface.height, block.height),
             RoundUp(surface.depth, block.depth)};
  // The cast comes before the product, so that large surfaces don't wrap at 32 bits.
  return u64(padded->width) * padded->height * padded->depth;
}

u32 SwizzleModeAddressing::SwizzleModeBlockLog2(u32 swizzleMode) const {
  if (HasMode(swizzleMode, ModeLinear | ModeBlock256B)) return 8;
  if (HasMode(swizzleMode, ModeBlock4K)) return 12;
  if (HasMode(swizzleMode, ModeBlock64K)) return 16;
  return HasMode(swizzleMode, ModeBlockVar) ? varBlockLog2_ : 0;
}

u32 SwizzleModeAddressing::ComputeBlockDims(u32 bitsPerElement, u32 fragments, u32 resourceType,
                                            u32 swizzleMode, BlockExtents* out) const {
  const u32 blockLog2 = SwizzleModeBlockLog2(swizzleMode);
  const bool isLinear = HasMode(swizzleMode, ModeLinear);
  if (blockLog2 == 0 || resourceType > kResource3d || bitsPerElement < 8 || bitsPerElement > 128 ||
      (!isLinear && !std::has_single_bit(bitsPerElement))) {
    return SurfAddrInvalidParams;
  }
  const u32 elementLog2 = u32(std::bit_width(bitsPerElement / 8)) - 1;
  if (IsLayered(resourceType, swizzleMode)) {
    const BlockExtents& micro = kPictureMicroBlocks[elementLog2];
    // An odd doubling goes to the height. For 64K and 4-byte elements growth is 8, and 8x8 becomes
    // 128x128.
    const u32 growth = blockLog2 - 8;
    *out = {micro.width << growth / 2, micro.height << (growth - growth / 2), 1};
    if (fragments > 1) {
      const u32 fragmentLog2 = Log2Small(fragments), less = fragmentLog2 / 2;
      const bool isOdd = blockLog2 % 2 != 0;
      // The longer side shrinks first, or the width if both are equal: with 2 fragments 128x128
      // becomes 64x128, and 128x256 of an odd block becomes 128x128.
      out->width >>= isOdd ? less : fragmentLog2 - less;
      out->height >>= isOdd ? fragmentLog2 - less : less;
    }
    return SurfAddrOk;
  }
  if (!IsVolumeBlocked(resourceType, swizzleMode) || blockLog2 < 10) return SurfAddrInvalidParams;
  const BlockExtents& block = kVolumeBlocks1K[elementLog2];
  // Doublings that don't divide by three go to the depth, then the height. 4K with 4-byte elements
  // has rest 2, so 8x8x4 becomes 8x16x8.
  const u32 growth = blockLog2 - 10, even = growth / 3, rest = growth % 3;
  *out = {block.width << even, block.height << (even + rest / 2),
          block.depth << (even + (rest != 0 ? 1 : 0))};
  return SurfAddrOk;
}

BlockExtents SwizzleModeAddressing::ComputeMipTailDims(u32 resourceType, u32 swizzleMode,
                                                       BlockExtents block) const {
  const u32 blockLog2 = SwizzleModeBlockLog2(swizzleMode);
  // The side that was doubled last is halved: 128x128 becomes 64x128. A 64K volume block has 16 %
  // 3 = 1, so 32x32x16 becomes 16x32x16.
  u32* halved = blockLog2 % 2 == 0 ? &block.width : &block.height;
  if (IsVolumeBlocked(resourceType, swizzleMode)) {
    halved = blockLog2 % 3 == 0 ? &block.height : blockLog2 % 3 == 1 ? &block.width : &block.depth;
  }
  *halved /= 2;
  return block;
}

SwizzleModeAddressing::ModeRequest SwizzleModeAddressing::PrepareModeRequest(
    const E13PreferredModeInput& in) const {
  ModeRequest request = {.resourceType = in.resourceType,
                         .bitsPerElement = in.bitsPerElement,
                         .extents = {in.width, in.height, std::max(in.numSlices, 1u)},
                         .samples = std::max(in.numSamples, 1u),
                         .mipLevels = std::max(in.numMipLevels, 1u)};
  if (in.format != 0) {
    const FormatInfo format = GetFormatInfo(in.format);
    const ElementExtents elements = ConvertToElements(format, chipClass_, {0, in.width, in.height});
    request.bitsPerElement = format.bitsPerElement;
    request.extents.width = elements.width;
    request.extents.height = elements.height;
  }
  request.fragments = in.numFrags != 0 ? in.numFrags : request.samples;
  if ((in.flags & kE13SampleMask) != 0) {
    // The element size depends on the real counts, so it must be taken before both are set to 1.
    request.bitsPerElement = SampleMaskElementBits(request.samples, request.fragments);
    request.samples = request.fragments = 1;
    request.resourceType = kResource2d;
  }
  return request;
}

u32 SwizzleModeAddressing::RemoveLargeBlocks(u32 blocks, u32 maxAlign) {
  if (maxAlign == 0) return blocks;
  // A block as large as the limit stays: 4096 removes 64K and keeps 4K.
  if (maxAlign < 0x10000) blocks &= ~kBlock64K;
  if (maxAlign < 0x1000) blocks &= ~kBlock4K;
  return maxAlign < 0x100 ? blocks & ~kBlock256B : blocks;
}

}  // namespace roz
