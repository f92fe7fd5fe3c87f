/*
 * Chooses a swizzle mode for a new surface and checks modes that callers bring themselves. The
 * choice narrows a set of block sizes by resource type, flags and alignment limit, lets
 * ChooseBlock weigh padding against block size, and then lets ChooseKind pick an element order
 * that this block supports. Block and kind together give the final mode. CheckSwizzleMode is
 * independent of that path: it goes from general limits to the resource type and then to the
 * family of the mode, and changes nothing.
 */
#include <algorithm>
#include <bit>

#include "addressing/bit_math.h"
#include "addressing/element_format.h"
#include "addressing/swizzling/engine13_addressing.h"

namespace roz {
namespace {

// Any of these flags rules out small blocks for 2-D surfaces and fixes the kind to depth.
constexpr u32 kDataFlags = kE13Depth | kE13Stencil | kE13SampleMask;
constexpr u32 kFormat4 = 39, kFormat4Last = 40;  // two pixels to an element

bool IsPairedFormat(u32 format) { return format == kFormat4 || format == kFormat4Last; }

}  // namespace

u32 Engine13Addressing::ComputePreferredSwizzleMode(const E13PreferredModeInput& in,
                                                    E13PreferredModeOutput* out) const {
  const ModeRequest request = PrepareModeRequest(in);
  if (request.bitsPerElement < 8) return SurfAddrInvalidParams;
  *out = {.resourceType = request.resourceType};

  const u32 offered = ~in.forbiddenBlocks;
  u32 blocks;
  if (request.resourceType == kResource1d) {
    // The caller's forbidden blocks are not applied to 1-D resources; the other two branches mask
    // with them.
    blocks = (in.flags & (kE13Depth | kE13Stencil)) != 0 ? kBlock64K : kBlockLinear;
  } else if (request.resourceType == kResource2d) {
    const bool isPlain = (in.flags & (kDataFlags | kE13FixedXor)) == 0 && request.fragments < 2 &&
                         request.samples < 2;
    // Compressed and paired formats are not offered 256-byte blocks.
    const bool isCoarse = IsCompressedFormat(in.format) || IsPairedFormat(in.format);
    blocks = offered & (!isPlain   ? kBlock64K
                        : isCoarse ? kBlock4K | kBlock64K
                                   : kBlock256B | kBlock4K | kBlock64K);
  } else {
    blocks = offered & ((in.flags & kE13FixedXor) != 0 ? kBlock64K : kBlock4K | kBlock64K);
  }
  blocks = RemoveLargeBlocks(blocks, in.maxAlign);
  // When nothing but linear is left, the call still succeeds, and it returns before a kind is
  // chosen or a mode assigned.
  if (blocks == 0 || blocks == kBlockLinear) {
    out->allowedBlocks = kBlockLinear;
    return SurfAddrOk;
  }

  const u32 block = ChooseBlock(request, in, blocks);
  const u32 kind = ChooseKind(request, in, block, &out->allowedKinds);
  out->allowedBlocks = blocks;
  // Depth and multisample kinds end in XOR modes even when the caller sets noXor, so the hint is
  // set for them regardless.
  out->pipeXorHint =
      kind == kKindDepth || kind == kKindMultisample || (block != kBlock256B && !in.noXor);
  const bool isPlanar = kind == kKindPlanar, isFixed = (in.flags & kE13FixedXor) != 0;
  if (block == kBlock256B) {
    out->swizzleMode = isPlanar ? SwizzleMode256bD : SwizzleMode256bS;
  } else if (block == kBlock4K) {
    // Adding 1 relies on each planar mode following its S counterpart directly in the enumeration.
    // Fixed XOR needs no case here, because that flag has already limited the blocks to 64 KiB.
    out->swizzleMode = (in.noXor ? SwizzleMode4kS : SwizzleMode4kSX) + (isPlanar ? 1 : 0);
  } else if (kind == kKindDepth) {
    out->swizzleMode = SwizzleMode64kZX;
  } else if (kind == kKindMultisample) {
    out->swizzleMode = SwizzleMode64kRX;
  } else {
    // noXor takes precedence over a fixed XOR when both are requested.
    const u32 mode = in.noXor ? SwizzleMode64kS : isFixed ? SwizzleMode64kST : SwizzleMode64kSX;
    out->swizzleMode = mode + (isPlanar ? 1 : 0);
  }
  return SurfAddrOk;
}

// Larger blocks are faster, but they may not waste too much.
u32 Engine13Addressing::ChooseBlock(const ModeRequest& request, const E13PreferredModeInput& in,
                                    u32 blocks) const {
  if (std::has_single_bit(blocks)) return blocks;
  constexpr struct {
    u32 block, swizzleMode;
  } kCandidates[] = {
      {kBlock256B, SwizzleMode256bS}, {kBlock4K, SwizzleMode4kSX}, {kBlock64K, SwizzleMode64kSX}};
  const bool isLean = (in.flags & kE13LowSizeBias) != 0;
  // A larger block wins if size * candidateWeight <= bestSize * bestWeight: up to twice the size
  // by default, 1.5 times with the low-size bias, and no growth at all with minSize. At 36864
  // bytes in 4 KiB blocks against 65536 in 64 KiB, the default takes 64 KiB and the other two keep
  // 4 KiB.
  const u64 candidateWeight = in.minSize != 0 ? 1 : isLean ? 2 : 1;
  const u64 bestWeight = in.minSize != 0 ? 1 : isLean ? 3 : 2;
  u32 best = 0;
  u64 bestSize = 0;
  // The order from small to large matters, because each winner becomes the measure for the next.
  // Two steps of at most double can therefore reach four times the smallest size.
  for (const auto& candidate : kCandidates) {
    if ((blocks & candidate.block) == 0) continue;
    BlockExtents block, padded;
    if (ComputeBlockDims(request.bitsPerElement, request.fragments, request.resourceType,
                         candidate.swizzleMode, &block) != SurfAddrOk) {
      continue;
    }
    const u64 size = PadExtentsToBlock(block, request.extents, &padded);
    if (best == 0 || size * candidateWeight <= bestSize * bestWeight) {
      best = candidate.block;
      bestSize = size;
    }
    const bool fits =
        request.extents.width <= block.width && request.extents.height <= block.height;
    // A surface that fits into a single 256-byte block ends the search, whatever the weights say.
    if (candidate.block == kBlock256B && fits) return kBlock256B;
  }
  return best;
}

u32 Engine13Addressing::ChooseKind(const ModeRequest& request, const E13PreferredModeInput& in,
                                   u32 block, u32* allowed) const {
  // noXor counts as fixed here, since both exclude the kinds that exist only with a surface XOR.
  const bool isFixed = (in.flags & kE13FixedXor) != 0 || in.noXor;
  const bool prefersAlt = (in.flags & kE13PreferAltKind) != 0, is64K = block == kBlock64K;
  // Volume is the starting point and remains the answer for paired formats and for 3-D resources
  // with a fixed XOR.
  u32 kind = kKindVolume, kinds = kKindVolume;
  if ((in.flags & kDataFlags) != 0) {
    kind = kinds = kKindDepth;
  } else if (IsCompressedFormat(in.format)) {
    kind = kinds = kKindPlanar;
  } else if (IsPairedFormat(in.format)) {
    // as it stands
  } else if (request.resourceType != kResource3d) {
    kinds = kKindVolume | kKindPlanar | (isFixed ? 0u : kKindMultisample);
    kind = prefersAlt && is64K && !isFixed ? kKindMultisample : kKindPlanar;
    // Several samples or fragments leave no choice, even if the XOR is fixed.
    if (request.fragments >= 2 || request.samples >= 2) kind = kinds = kKindMultisample;
  } else if (!isFixed) {
    const BlockExtents& size = request.extents;
    constexpr u32 kAll = kKindDepth | kKindVolume | kKindPlanar | kKindMultisample;
    // Mipmapped volumes at least as deep as they are wide and high are kept away from the depth
    // and multisample kinds.
    if (request.mipLevels > 1 && size.width <= size.depth && size.height <= size.depth) {
      if (is64K) kinds = kKindVolume | kKindPlanar;
    } else if (!prefersAlt) {
      if (is64K) kinds = kAll;
    } else if (is64K && request.bitsPerElement <= 64) {
      kind = kKindDepth;
      kinds = kAll;
    }
  }
  // The caller's wish counts only if it leaves at least one kind; otherwise it is ignored, so the
  // set never becomes empty.
  if ((kinds & in.allowedKinds) != 0) kinds &= in.allowedKinds;
  *allowed = kinds;
  // If the preferred kind was masked out, the lowest remaining bit is used: 0b0110 gives 0b0010.
  return (kinds & kind) != 0 ? kind : kinds & -kinds;
}

u32 Engine13Addressing::CheckSwizzleMode(const E13SurfaceInfoInput& in) const {
  const u32 mode = in.swizzleMode, type = in.resourceType;
  const bool isDepth = (in.flags & (kE13Depth | kE13Stencil)) != 0;
  const bool isFixed = (in.flags & kE13FixedXor) != 0;
  const bool isScreen = (in.flags & (kE13PlanarOnly | kE13SecondImage)) != 0;
  const bool isResolved = in.numFrags < 2, hasOneLevel = in.numMipLevels < 2;
  const bool isLinear = HasMode(mode, ModeLinear);
  const auto result = [](bool isValid) { return isValid ? SurfAddrOk : SurfAddrInvalidParams; };

  // Each fragment needs at least one interleave unit in the block. With 256 bytes, 8 fragments
  // need 2 KiB, which fits a 4 KiB block but not one of 256 bytes.
  if (in.bitsPerElement > 128 || in.width == 0 || in.numFrags > 8 || in.numSamples > 16 ||
      type > kResource3d ||
      (!isResolved && interleaveBytes_ * in.numFrags > SwizzleModeBlockBytes(mode))) {
    return SurfAddrInvalidParams;
  }
  bool isOffered = mode == SwizzleModeLinear;
  if (type == kResource1d) {
    isOffered = (isOffered || mode == SwizzleMode64kZX || mode == SwizzleMode64kRX) && isResolved &&
                !isScreen;
  } else {
    // The table is looked up for one sample, so this only asks whether the mode exists for the
    // resource type.
    isOffered = isOffered || SelectPatternTable(type, mode, 1) != nullptr;
    if (type == kResource3d) {
      isOffered = isOffered && isResolved && !isDepth && !isScreen;
    } else {
      // Several fragments and several mip levels exclude each other, and a second image allows
      // neither.
      isOffered = isOffered && (isResolved || hasOneLevel) &&
                  ((in.flags & kE13SecondImage) == 0 || (isResolved && hasOneLevel));
    }
  }
  if (!isOffered) return SurfAddrInvalidParams;

  if (isLinear) {
    return result((type == kResource1d || !isFixed) && !isDepth && isResolved &&
                  in.bitsPerElement != 0 && in.bitsPerElement % 8 == 0);
  }
  if (HasMode(mode, ModeBlock256B) && (isFixed || isDepth || type == kResource3d || !isResolved)) {
    return SurfAddrInvalidParams;
  }
  // A fixed XOR cannot go with a mode that mixes surface coordinates into pipe and bank.
  if (isFixed && HasSurfaceXor(mode)) return SurfAddrInvalidParams;
  if (HasMode(mode, ModeKindDepth)) {
    return result(isResolved || (in.flags & kE13PreferAltKind) == 0);
  }
  return result(!isDepth);
}

}  // namespace roz
