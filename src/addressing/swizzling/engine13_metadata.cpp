/*
 * Computes the size, layout and addresses of the three kinds of surface metadata. An info method
 * checks its input, gets the block from ComputeMetaBlockDims, rounds the surface up to whole
 * blocks and lets LayOutMetaLevels place the mip levels. An address method repeats that layout,
 * selects the pattern row for the pipe configuration and element, and passes both to
 * ComputeMetaAddr. The address methods accept fewer surfaces than the info methods, so a layout
 * can succeed where an address is refused.
 */
#include <algorithm>
#include <bit>

#include "addressing/bit_math.h"
#include "addressing/swizzling/engine13_addressing.h"
#include "platform/rounding.h"

namespace roz {
namespace {

// Extents of 256 bytes, as logarithms
struct MicroExtents {
  u32 x, y, z;
};

// With 4-byte elements, 8 - 2 = 6 bits are left, which gives 8 by 8 elements. An odd bit goes to x
// when layered; otherwise z takes the first spare bit and x the second, so 8 bits become 3, 2 and
// 3. The min keeps the unsigned count from wrapping when there are many samples.
MicroExtents GetMicroExtents(bool isLayered, bool isDepth, u32 elementBytesLog2, u32 sampleLog2) {
  u32 bits = 8 - elementBytesLog2;
  if (isLayered) {
    if (isDepth) bits -= std::min(bits, sampleLog2);
    return {DivideUp(bits, 2), bits / 2, 0};
  }
  return {bits / 3 + bits % 3 / 2, bits / 3, bits / 3 + (bits % 3 != 0 ? 1 : 0)};
}

// Counts of 0 and 1 both give 0, and 8 gives 3.
constexpr u32 GetSampleLog2(u32 samples) { return u32(std::bit_width(std::max(samples, 1u))) - 1; }

}  // namespace

u32 Engine13Addressing::ComputeMetaBlockDims(MetaKind kind, u32 resourceType, u32 swizzleMode,
                                             u32 elementBytesLog2, u32 sampleLog2,
                                             bool isPipeAligned, BlockExtents* out) const {
  constexpr u32 kLeast = 12;
  // The logarithms are signed because differences such as pipes minus micro.x can be negative.
  const i32 blockLog2 = i32(SwizzleModeBlockLog2(swizzleMode));
  // The smallest pipe-aligned block holds one interleave unit for every pipe: 256 bytes and 8
  // pipes give 8 + 3 = 11.
  const i32 pipes = i32(pipeCountLog2_), least = i32(pipeInterleaveLog2_) + pipes;
  const bool isLayered = IsLayered(resourceType, swizzleMode);
  const bool isData = kind == MetaKind::Data;
  const i32 growth = isData ? 6 : 8;
  const MicroExtents micro = GetMicroExtents(isLayered, HasMode(swizzleMode, ModeKindDepth),
                                             elementBytesLog2, isLayered ? sampleLog2 : 0);
  i32 metaLog2;
  if (!isPipeAligned) {
    // Layered blocks never grow past the swizzle block of the surface, while the others stay at 4
    // KiB.
    metaLog2 = isLayered ? std::min<i32>(blockLog2, kLeast) : kLeast;
  } else if (!isLayered) {
    const i32 rest =
        UsesVolumePattern(resourceType, swizzleMode) ? 0 : std::max(pipes - i32(micro.x), 0);
    metaLog2 = std::max({least, rest + pipes + growth, i32(kLeast)});
  } else if (UsesVolumePattern(resourceType, swizzleMode) ||
             UsesPlanarPattern(resourceType, swizzleMode)) {
    metaLog2 = std::min(std::max<i32>(least, kLeast), blockLog2);
  } else {
    metaLog2 = std::max<i32>(least, kLeast);
    // With more than 16 pipes, the 256-byte piece may have too few coordinate bits to tell all
    // pipes apart, and each missing bit doubles the block.
    if (pipes > 4) {
      const i32 extent = i32(micro.x + micro.y + micro.z);
      i32 rest = pipes - (isData ? extent : std::max(extent, 6));
      if (elementBytesLog2 == 4 && sampleLog2 == 3) --rest;
      metaLog2 = std::max(std::max(rest, 0) + pipes + growth, least);
    }
    // Keeps at least 2 KiB for each pipe, the same amount that ComputeDepthMetaInfo uses for its
    // base alignment.
    if (kind == MetaKind::Depth) metaLog2 = std::max(metaLog2, pipes + 11);
  }

  // How many bytes of the surface the block describes
  const i32 storedLog2 =
      i32(kind == MetaKind::Depth ? sampleLog2 : std::min(sampleLog2, fragmentLimitLog2_));
  // A Data entry is one byte, a Depth entry four bytes and a Mask entry half a byte, hence the -1.
  const i32 entryLog2 = isData ? 0 : kind == MetaKind::Depth ? 2 : -1;
  // A Data entry describes 256 bytes of the surface; the other two describe 64 pixels with all
  // their samples.
  const i32 coveredLog2 = isData ? 8 : i32(elementBytesLog2 + 6 + sampleLog2);
  // For Data with 4-byte elements, one sample and a 4 KiB block, this is 12 - 2 + 8 = 18, or 512
  // by 512 pixels. For Depth, element size and sample count cancel out, which leaves metaLog2 + 4.
  const u32 pixels = u32(metaLog2 - storedLog2 - i32(elementBytesLog2) - entryLog2 + coveredLog2);
  *out = isLayered ? BlockExtents{1u << DivideUp(pixels, 2), 1u << pixels / 2, 1}
                   : BlockExtents{1u << (pixels / 3 + (pixels % 3 + 1) / 2),
                                  1u << (pixels / 3 + pixels % 3 / 2), 1u << pixels / 3};
  return 1u << metaLog2;
}

// Levels behind each other, the smallest first; those of the tail share one block before them.
void Engine13Addressing::LayOutMetaLevels(const E13MetaSurface& surface, E13MetaInfo* out) const {
  const BlockExtents& block = out->block;
  // Partly covered blocks count as whole ones in both directions.
  const auto countBlocks = [&](u32 level) {
    return (GetLevelExtent(surface.width, level) + block.width - 1) / block.width *
           ((GetLevelExtent(surface.height, level) + block.height - 1) / block.height);
  };
  const auto note = [&](u32 level, const E13MetaMipInfo& info) {
    if (out->mipInfo != nullptr) out->mipInfo[level] = info;
  };
  u32 offset = 0;
  if (surface.numMipLevels < 2) {
    offset = countBlocks(0) * out->metaBlockBytes;
    note(0, {.size = offset});
  } else {
    // The limit covers chains without a tail: first then equals the number of levels, the next
    // loop does nothing and no tail block is reserved.
    const u32 first = std::min(surface.firstMipInTail, surface.numMipLevels);
    for (u32 level = first; level < surface.numMipLevels; ++level) {
      // Only the first level of the tail carries the size of the shared block, so the sizes of all
      // levels still add up to the slice size.
      note(level, {.inMipTail = true, .size = level == first ? out->metaBlockBytes : 0});
      offset = out->metaBlockBytes;
    }
    // Runs from the smallest level outside the tail up to the base. With 5 levels and the tail
    // starting at 3, levels 2, 1 and 0 follow the tail block in that order.
    for (u32 level = first; level-- > 0;) {
      const u32 size = countBlocks(level) * out->metaBlockBytes;
      note(level, {.offset = offset, .size = size});
      offset += size;
    }
  }
  out->sliceSize = offset;
  out->blocksPerSlice = offset / out->metaBlockBytes;
}

u32 Engine13Addressing::ComputeDepthMetaInfo(const E13MetaSurface& surface,
                                             E13MetaInfo* out) const {
  if (surface.swizzleMode != SwizzleMode64kZX || (surface.flags & kMetaPipeAligned) == 0) {
    return SurfAddrInvalidParams;
  }
  out->metaBlockBytes =
      ComputeMetaBlockDims(MetaKind::Depth, kResource2d, SwizzleMode64kZX, 0, 0, true, &out->block);
  out->baseAlign = std::max(2048u << pipeCountLog2_, out->metaBlockBytes);
  out->pitch = RoundUp(surface.width, out->block.width);
  out->height = RoundUp(surface.height, out->block.height);
  out->numSlices = surface.numSlices;
  LayOutMetaLevels(surface, out);
  out->metaSize = out->sliceSize * surface.numSlices;
  return SurfAddrOk;
}

u32 Engine13Addressing::ComputeMaskMetaInfo(const E13MetaSurface& surface, E13MetaInfo* out) const {
  if (surface.resourceType != kResource2d || surface.swizzleMode != SwizzleMode64kZX ||
      (surface.flags & kMetaPipeAligned) == 0) {
    return SurfAddrInvalidParams;
  }
  out->metaBlockBytes =
      ComputeMetaBlockDims(MetaKind::Mask, kResource2d, SwizzleMode64kZX, 0, 0, true, &out->block);
  out->baseAlign = out->metaBlockBytes;
  out->pitch = RoundUp(surface.width, out->block.width);
  out->height = RoundUp(surface.height, out->block.height);
  out->numSlices = surface.numSlices;
  // Works on a copy with one level, so the size covers only the base level however many the
  // surface has.
  E13MetaSurface oneLevel = surface;
  oneLevel.numMipLevels = 1;
  LayOutMetaLevels(oneLevel, out);
  out->metaSize = out->sliceSize * surface.numSlices;
  return SurfAddrOk;
}

u32 Engine13Addressing::ComputeDataMetaInfo(const E13MetaSurface& surface, E13MetaInfo* out) const {
  const u32 bytes = surface.bitsPerElement / 8;
  // The single-bit test refuses 0 as well as sizes like 12 bytes, for which Log2 below would not
  // be exact.
  if (HasMode(surface.swizzleMode, ModeLinear | ModeBlock256B) ||
      SwizzleModeBlockLog2(surface.swizzleMode) == 0 || !std::has_single_bit(bytes) || bytes > 16 ||
      surface.resourceType > kResource3d) {
    return SurfAddrInvalidParams;
  }
  out->metaBlockBytes = ComputeMetaBlockDims(
      MetaKind::Data, surface.resourceType, surface.swizzleMode, Log2(bytes),
      GetSampleLog2(surface.numSamples), (surface.flags & kMetaPipeAligned) != 0, &out->block);
  out->baseAlign = out->metaBlockBytes;
  BlockExtents padded;
  PadExtentsToBlock(out->block, {surface.width, surface.height, surface.numSlices}, &padded);
  out->pitch = padded.width;
  out->height = padded.height;
  out->numSlices = padded.depth;
  LayOutMetaLevels(surface, out);
  // sliceSize belongs to one layer of blocks, which can be several slices deep. 20 slices with a
  // block depth of 8 are padded to 24 and take 3 layers.
  out->metaSize = out->sliceSize * (out->numSlices / out->block.depth);
  return SurfAddrOk;
}

// --- Addresses

E13MetaAddr Engine13Addressing::ComputeMetaAddr(SwizzlePattern row, const E13MetaInfo& info,
                                                const E13MetaPosition& at, u32 pipeXor) const {
  // The extra bit makes the row count half bytes: 37 means byte 18 with bit position 4.
  const u32 value = EvaluatePatternRow(row, Log2(info.metaBlockBytes) + 1, at.x, at.y, at.slice, 0);
  // Keeps only the pipe bits of the XOR value, moves them above the interleave and cuts them to
  // the block, so the XOR cannot lead into a neighbouring block.
  const u32 xorValue =
      pipeXor % (1u << pipeCountLog2_) << pipeInterleaveLog2_ & (info.metaBlockBytes - 1);
  // Blocks are numbered row by row; pitch is a multiple of the block width, so the division is
  // exact.
  const u64 index =
      u64(at.y / info.block.height) * (info.pitch / info.block.width) + at.x / info.block.width;
  return {(value >> 1 ^ xorValue) + index * info.metaBlockBytes + at.slice * info.sliceSize,
          value % 2 * 4};
}

u32 Engine13Addressing::ComputeMaskMetaAddr(const E13MetaSurface& surface,
                                            const E13MetaPosition& at, u32 pipeXor,
                                            E13MetaAddr* out) const {
  constexpr u32 kMaxSamples = 16;
  E13MetaInfo info;
  if ((surface.flags & kMetaOneLine) != 0 || surface.numSamples > kMaxSamples ||
      ComputeMaskMetaInfo(surface, &info) != SurfAddrOk) {
    return SurfAddrInvalidParams;
  }
  // The row depends on the size of a sample mask element, not on the sample count directly; a size
  // below one byte selects the same row as one byte.
  const u32 bytes = SampleMaskElementBits(surface.numSamples, surface.numFrags) / 8;
  const SwizzlePattern row = MetaPattern64kZX4.Row(
      GetDepthMetaRowIndex(pipeInterleaveLog2_, pipeCountLog2_, GetSampleLog2(bytes)));
  if (row.empty()) return SurfAddrInvalidParams;
  *out = ComputeMetaAddr(row, info, at, pipeXor);
  return SurfAddrOk;
}

u32 Engine13Addressing::ComputeDepthMetaAddr(const E13MetaSurface& surface,
                                             const E13MetaPosition& at, u32 pipeXor,
                                             E13MetaAddr* out) const {
  constexpr u32 kMaxSamples = 8;
  if (surface.numMipLevels >= 2) return SurfAddrNotImplemented;
  E13MetaInfo info;
  if (surface.numSamples > kMaxSamples || ComputeDepthMetaInfo(surface, &info) != SurfAddrOk) {
    return SurfAddrInvalidParams;
  }
  const SwizzlePattern row = MetaPattern64kZX32.Row(
      GetDepthMetaRowIndex(pipeInterleaveLog2_, pipeCountLog2_, GetSampleLog2(surface.numSamples)));
  if (row.empty()) return SurfAddrInvalidParams;
  *out = ComputeMetaAddr(row, info, at, pipeXor);
  // Entries of this kind are whole bytes, so the half-byte position is cleared; only Mask keeps
  // it.
  out->bitPosition = 0;
  return SurfAddrOk;
}

u32 Engine13Addressing::ComputeDataMetaAddr(const E13MetaSurface& surface,
                                            const E13MetaPosition& at, u32 pipeXor,
                                            E13MetaAddr* out) const {
  // The row table used below is for 64kRX alone, so other modes stop here with "not supported"
  // rather than "invalid".
  if (surface.resourceType != kResource2d || surface.swizzleMode != SwizzleMode64kRX ||
      (surface.flags & kMetaOneLine) != 0 || surface.numMipLevels >= 2 || surface.numSamples >= 2 ||
      at.mipLevel != 0) {
    return SurfAddrNotSupported;
  }
  E13MetaInfo info;
  const u32 result = ComputeDataMetaInfo(surface, &info);
  if (result != SurfAddrOk) return result;
  const SwizzlePattern row = MetaPattern64kRX.Row(GetColourMetaRowIndex(
      pipeInterleaveLog2_, pipeCountLog2_, (surface.flags & kMetaPipeAligned) != 0,
      Log2(surface.bitsPerElement / 8)));
  if (row.empty()) return SurfAddrInvalidParams;
  *out = ComputeMetaAddr(row, info, at, pipeXor);
  out->bitPosition = 0;
  return SurfAddrOk;
}

}  // namespace roz
