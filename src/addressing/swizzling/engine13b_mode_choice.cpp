/*
 * Picks a swizzle mode for a surface, and checks a mode that the caller has picked. For the
 * choice, the input is first converted to elements, then a ModeChoice is filled from format, flags
 * and type, and its block set is narrowed by the caller's limits before padded sizes are compared.
 * One block, one kind and the XOR use then add up to the mode number. CheckSwizzleMode runs none
 * of these steps and judges the given mode by itself, so a rule changed on one side may need its
 * match on the other.
 */
#include <algorithm>
#include <bit>

#include "addressing/bit_math.h"
#include "addressing/element_format.h"
#include "addressing/swizzling/engine13b_addressing.h"
#include "platform/rounding.h"

namespace roz {
namespace {

constexpr u32 kScreenFlags = kE13PlanarOnly | kE13Display;
constexpr u32 kScreenPitchAlign = 32;
constexpr u32 kLargeBlocks = kBlock4K | kBlock64K;

// Modes that the display engine of an early revision reads, as bits
constexpr u32 MakeModes(std::initializer_list<u32> modes) {
  u32 bits = 0;
  for (const u32 mode : modes) bits |= 1u << mode;
  return bits;
}
// By the table of DescribeAllModes, mode / 4 gives the block and mode % 4 the kind. Modes 2 and 3
// are thus 256-byte ones, shown at 32 bits alone, and the fixed-XOR group 16 to 19 is in none of
// these lists. The screen branch of DescribeChoice must agree with them.
constexpr u32 kScreenModes141 = MakeModes({0, 6, 7, 10, 11, 14, 15, 22, 23, 26, 27, 30, 31});
constexpr u32 kScreenModes141With32Bits = MakeModes({2, 3});
constexpr u32 kScreenModes142 = MakeModes({0, 5, 9, 13, 21, 25, 29});
constexpr u32 kScreenModes142With64Bits = MakeModes({6, 10, 14, 22, 26, 30});

// Planar is tried first, then depth. If neither is allowed, volume and multisample are what is
// left, and the comparison relies on multisample being the higher bit: volume | multisample with
// planar preferred gives multisample. allowed must not be 0, which DescribeChoice has ruled out.
u32 FindKind(u32 allowed, u32 preferred) {
  if (std::has_single_bit(allowed) || (allowed & preferred) == 0) {
    for (const u32 kind : {u32(kKindPlanar), u32(kKindDepth)}) {
      if ((allowed & kind) != 0) return kind;
    }
    return allowed < kKindMultisample ? kKindVolume : kKindMultisample;
  }
  return preferred;
}

}  // namespace

struct Engine13AddressingB::ModeChoice {
  u32 blocks = 0, kinds = 0, preferredKind = 0;
  bool hasFixedXor = false;  // the block is mixed, but no surface has a value of its own
  bool hasPipeXor = false;
  bool needsSmallBlock = false;  // nothing else can be shown
};

bool Engine13AddressingB::IsDisplayable(u32 swizzleMode, u32 bitsPerElement) const {
  u32 modes = 0;
  if (isEarly141_) {
    if (bitsPerElement <= 64) modes |= kScreenModes141;
    if (bitsPerElement == 32) modes |= kScreenModes141With32Bits;
  } else if (isEarly142_) {
    if (bitsPerElement <= 64) modes |= kScreenModes142;
    if (bitsPerElement == 64) modes |= kScreenModes142With64Bits;
  }
  // The range check comes before the shift and keeps it below 32. Elements above 64 bits, and
  // chips of neither early revision, leave modes at 0 and fail.
  return swizzleMode < SwizzleModeNone && (modes >> swizzleMode & 1) != 0;
}

u32 Engine13AddressingB::CheckSwizzleMode(const E13SurfaceInfoInput& in) const {
  const u32 mode = in.swizzleMode, type = in.resourceType, bits = in.bitsPerElement;
  const bool isDepth = (in.flags & (kE13Depth | kE13Stencil)) != 0;
  const bool isFixed = (in.flags & kE13FixedXor) != 0;
  const bool isScreen = (in.flags & kScreenFlags) != 0;
  const bool hasSecond = (in.flags & kE13SecondImage) != 0;
  const bool isResolved = in.numFrags < 2, hasOneLevel = in.numMipLevels < 2;
  const bool isLinear = HasMode(mode, ModeLinear);
  const auto result = [](bool isValid) { return isValid ? SurfAddrOk : SurfAddrInvalidParams; };

  // A block needs room for one interleave unit per fragment: with units of 1024 bytes, 8 fragments
  // take 8192, so a 4K block fails.
  if (bits > 128 || in.width == 0 || in.numFrags > 8 || in.numSamples > 16 ||
      mode >= kSwizzleModeCount || type > kResource3d ||
      (!isResolved && SwizzleModeBlockBytes(mode) < interleaveBytes_ * in.numFrags)) {
    return SurfAddrInvalidParams;
  }
  if (type == kResource2d) {
    if ((!isResolved && !hasOneLevel) || (hasSecond && !(isResolved && hasOneLevel)) ||
        (isScreen && !IsDisplayable(mode, bits))) {
      return SurfAddrInvalidParams;
    }
  } else if (!isResolved || isDepth || isScreen || hasSecond ||
             (type == kResource1d && !isLinear)) {
    return SurfAddrInvalidParams;
  }
  if (isLinear) {
    // Linear elements need whole bytes but no power of two: 96 bits pass, 12 bits fail.
    return result((type == kResource1d || !isFixed) && !isDepth && isResolved && bits != 0 &&
                  bits % 8 == 0);
  }
  if (isFixed && (HasMode(mode, ModeBlock256B | ModeBlockVar) || HasSurfaceXor(mode))) {
    return SurfAddrInvalidParams;
  }
  if (HasMode(mode, ModeBlock256B) &&
      (isDepth || type == kResource3d || !hasOneLevel || !isResolved)) {
    return SurfAddrInvalidParams;
  }
  if (UsesVolumePattern(type, mode) || UsesPlanarPattern(type, mode)) return result(!isDepth);
  if (HasMode(mode, ModeKindDepth)) {
    return result(isResolved || (in.flags & kE13PreferAltKind) == 0);
  }
  return result(HasMode(mode, ModeKindMultisample) && !isDepth && bits <= 64 &&
                type != kResource3d);
}

// What suits the surface, whatever its size
u32 Engine13AddressingB::DescribeChoice(const ModeRequest& request, const E13PreferredModeInput& in,
                                        ModeChoice* choice) const {
  constexpr u32 kAllBlocks = kBlock256B | kLargeBlocks | kBlockVar;
  const u32 bits = request.bitsPerElement, flags = in.flags;
  const bool isFixed = (flags & kE13FixedXor) != 0;
  const auto allow = [&](u32 blocks, u32 kinds, u32 preferred) {
    choice->blocks = blocks;
    choice->kinds = kinds;
    choice->preferredKind = preferred;
  };
  // A second image asks for fixed XOR without turning pipe XOR off, so both can be set. The mode
  // number then takes the fixed one for 64K and the pipe one for 4K.
  choice->hasFixedXor = (flags & (kE13FixedXor | kE13SecondImage)) != 0 && !in.noXor;
  choice->hasPipeXor = !isFixed && !in.noXor;

  if ((flags & (kE13Depth | kE13Stencil | kE13SampleMask)) != 0) {
    allow(kLargeBlocks, kKindDepth, kKindDepth);
    const bool isRead = (flags & kE13Depth) != 0 && (flags & kE13ReadAsTexture) != 0;
    if (isRead &&
        ((bits == 16 && request.fragments > 3) || (bits == 32 && request.fragments > 1))) {
      choice->hasFixedXor = choice->hasPipeXor = false;
    }
  } else if (IsCompressedFormat(in.format)) {
    // Blocks of variable size come in when both large sizes are forbidden and the surface isn't
    // read as a texture. Without them such a request would end with an empty set.
    const bool isOpen =
        (flags & kE13ReadAsTexture) == 0 && (in.forbiddenBlocks & kLargeBlocks) == kLargeBlocks;
    allow(isOpen ? kLargeBlocks | kBlockVar : kLargeBlocks, kKindVolume | kKindPlanar, kKindPlanar);
  } else if (in.format == 39 || in.format == 40) {  // two pixels to an element
    allow(kLargeBlocks | kBlockVar, kKindVolume | kKindPlanar | kKindMultisample, kKindVolume);
  } else if (request.resourceType == kResource3d) {
    const BlockExtents& size = request.extents;
    // A volume with mip levels is flat unless its depth reaches both width and height: 64x64x16 is
    // flat, 32x32x64 isn't.
    const bool isFlat =
        request.mipLevels < 2 || size.depth < size.width || size.depth < size.height;
    allow(kLargeBlocks | kBlockVar, kKindDepth | kKindVolume, kKindDepth);
    if (!isFixed && isFlat) {
      if ((flags & kE13PreferAltKind) != 0) {
        choice->preferredKind = kKindPlanar;
        choice->kinds |= kKindPlanar;
      } else {
        choice->kinds = kKindDepth | kKindPlanar | (bits == 128 ? 0u : kKindVolume);
      }
    }
  } else {
    const bool isPlanar = (flags & (kE13PreferPlanar | kE13PlanarOnly)) != 0 || bits == 128;
    allow(kAllBlocks, kKindVolume | kKindPlanar | kKindMultisample,
          isPlanar ? kKindPlanar : kKindVolume);
    // The order matters: the screen branch relies on one level and one sample. CheckSwizzleMode
    // refuses 256-byte blocks with mip levels or fragments, so the first two cases drop that size.
    if (request.mipLevels >= 2) {
      choice->blocks = kLargeBlocks | kBlockVar;
    } else if (request.samples >= 2 || request.fragments >= 2) {
      choice->blocks = kLargeBlocks;
    } else if ((flags & kScreenFlags) != 0) {
      choice->preferredKind = (flags & kE13Display) != 0 ? kKindMultisample : kKindPlanar;
      if (isEarly141_) {
        choice->hasFixedXor = false;
        choice->kinds = kKindPlanar | kKindMultisample;
        choice->blocks = bits == 32 ? kAllBlocks : kLargeBlocks | kBlockVar;
      } else if (isEarly142_) {
        choice->hasFixedXor = false;
        choice->kinds = bits == 64 ? kKindPlanar : kKindVolume | kKindPlanar;
        choice->preferredKind = bits == 64 ? kKindPlanar : kKindVolume;
        choice->blocks = kLargeBlocks | kBlockVar;
      } else {
        choice->needsSmallBlock = true;
      }
      // An empty set stays empty through the later steps and makes the whole choice fail.
      if (bits > 64) choice->blocks = 0;
    }
  }
  // Zero means no limit from the caller. The mask can remove the preferred kind, and FindKind then
  // takes another.
  const u32 wanted = in.allowedKinds != 0 ? in.allowedKinds : 0xF;
  choice->kinds &= wanted;
  return choice->kinds != 0 ? SurfAddrOk : SurfAddrInvalidParams;
}

// Of the block sizes only those that don't waste too much memory stay.
u32 Engine13AddressingB::DropWastefulBlocks(const ModeRequest& request,
                                            const E13PreferredModeInput& in, u32 blocks) const {
  // Sizes are compared in elements, since element size and fragment count are the same for the
  // three candidates. A set with a block in it doesn't become empty here: a size goes when another
  // allowed one stays.
  const bool isScreen = (in.flags & kScreenFlags) != 0;
  const u32 minSize = NextPow2(std::max(in.minSize, 1u));
  // The caller's smallest size in elements: 1000 bytes become 1024, or 256 elements of 32 bits.
  // Elements under 8 bits were refused earlier, so the divisor isn't 0.
  const u64 unit = std::max(minSize / (request.bitsPerElement / 8), 1u);
  const auto getSize = [&](u32 swizzleMode, BlockExtents* block) -> u64 {
    if (ComputeBlockDims(request.bitsPerElement, request.fragments, request.resourceType,
                         swizzleMode, block) != SurfAddrOk) {
      return 0;
    }
    if (isScreen) block->width = RoundUp(block->width, kScreenPitchAlign);
    BlockExtents padded;
    return (PadExtentsToBlock(*block, request.extents, &padded) + unit - 1) / unit * unit;
  };
  BlockExtents small, block;
  const u64 size256B = getSize(SwizzleMode256bS, &small), size4K = getSize(SwizzleMode4kSX, &block),
            size64K = getSize(SwizzleMode64kSX, &block);
  const auto has = [&](u32 bit) { return (blocks & bit) != 0; };

  if (has(kBlock256B) && !isScreen && minSize <= 256 && request.extents.width <= small.width &&
      request.extents.height <= small.height) {
    blocks = kBlock256B;
  }
  if ((in.flags & kE13SmallestBlock) != 0) {
    if ((has(kBlock256B) && size256B < size64K) || (has(kBlock4K) && size4K < size64K)) {
      blocks &= ~kBlock64K;
    }
    if (has(kBlock256B) && size256B < size4K) blocks &= ~kBlock4K;
  } else if ((in.flags & kE13LowSizeBias) != 0) {
    // The smallest allowed block is the base, and larger ones may take up to half as much again.
    // At 100x100 with 32 bits, 256-byte blocks pad to 104x104 = 10816 elements, 4K and 64K to
    // 128x128 = 16384. As 32768 exceeds 32448, both are dropped.
    const u64 base = has(kBlock256B) ? size256B : has(kBlock4K) ? size4K : size64K;
    if (size64K * 2 > base * 3) blocks &= ~kBlock64K;
    if (size4K * 2 > base * 3) blocks &= ~kBlock4K;
  } else {
    const u64 size = u64(request.extents.width) * request.extents.height * request.extents.depth;
    // 64K goes once padding at least doubles the surface, unless no other size is left. With 32
    // bits, 40x40 pads to 128x128 and loses it, while 100x100 keeps it.
    if (size64K >= 2 * size && (blocks & ~kBlock64K) != 0) blocks &= ~kBlock64K;
  }
  return blocks;
}

u32 Engine13AddressingB::ComputePreferredSwizzleMode(const E13PreferredModeInput& in,
                                                     E13PreferredModeOutput* out) const {
  const ModeRequest request = PrepareModeRequest(in);
  if (request.bitsPerElement < 8 || request.resourceType > kResource3d) {
    return SurfAddrInvalidParams;
  }
  *out = {.resourceType = request.resourceType};
  if (request.resourceType == kResource1d) {
    out->allowedBlocks = kBlockLinear;
    return SurfAddrOk;
  }
  ModeChoice choice;
  const u32 result = DescribeChoice(request, in, &choice);
  if (result != SurfAddrOk) return result;

  // These limits must come before the sizes are compared, or 64K could be dropped in favour of a
  // block that is then forbidden.
  u32 blocks = choice.blocks & ~in.forbiddenBlocks;
  if (request.fragments > 1 && 4096 < interleaveBytes_ * request.fragments) blocks &= ~kBlock4K;
  if ((in.flags & kE13FixedXor) != 0) blocks &= kBlock64K;
  blocks = RemoveLargeBlocks(blocks, in.maxAlign);
  if (choice.needsSmallBlock && (blocks & kBlock256B) == 0) return SurfAddrNotSupported;
  blocks = DropWastefulBlocks(request, in, blocks);
  if (blocks == 0) return SurfAddrInvalidParams;

  const u32 kind = FindKind(choice.kinds, choice.preferredKind);
  out->allowedBlocks = blocks;
  out->allowedKinds = choice.kinds;
  out->pipeXorHint = choice.hasPipeXor && (blocks & (kLargeBlocks | kBlockVar)) != 0;
  if ((blocks & kLargeBlocks) != 0) {
    const bool is64K = (blocks & kBlock64K) != 0;
    // The kinds of a block are four neighbouring modes in the order of the kind bits, so kind must
    // be a single bit. Plain and pipe-mixed groups lie 16 modes apart for 4K as for 64K, which is
    // why the 64K difference below serves both.
    out->swizzleMode = (is64K ? SwizzleMode64kZ : SwizzleMode4kZ) + Log2(kind);
    if (choice.hasFixedXor && is64K) {
      out->swizzleMode += SwizzleMode64kZT - SwizzleMode64kZ;
    } else if (choice.hasPipeXor) {
      out->swizzleMode += SwizzleMode64kZX - SwizzleMode64kZ;
    }
  } else if ((blocks & kBlock256B) != 0) {
    out->swizzleMode = kind == kKindVolume   ? SwizzleMode256bS
                       : kind == kKindPlanar ? SwizzleMode256bD
                                             : SwizzleMode256bR;
  }
  return SurfAddrOk;
}

}  // namespace roz
