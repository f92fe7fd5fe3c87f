/*
 * Finds the swizzle pattern of a mode and turns it into an equation, in which an offset bit is one
 * coordinate bit XORed with up to two more. A table is picked by resource type, mode and samples,
 * then a row in it by element size and, with pipe XOR, the pipes. BuildEquation takes the
 * one-sample row and has it solved by repeated substitution. An unsupported mode travels on as a
 * null table and an empty row, and ends as false.
 */
#include <bit>

#include "addressing/bit_math.h"
#include "addressing/swizzling/engine13_addressing.h"

namespace roz {
namespace {

// Modes that pictures and volumes may have, as bits
constexpr u32 kPictureModes =
    1u << SwizzleMode256bS | 1u << SwizzleMode256bD | 1u << SwizzleMode4kS | 1u << SwizzleMode4kD |
    1u << SwizzleMode64kS | 1u << SwizzleMode64kD | 1u << SwizzleMode64kST |
    1u << SwizzleMode64kDT | 1u << SwizzleMode4kSX | 1u << SwizzleMode4kDX |
    1u << SwizzleMode64kZX | 1u << SwizzleMode64kSX | 1u << SwizzleMode64kDX |
    1u << SwizzleMode64kRX;
// A mode added here or to kPictureModes needs its own case in the table functions below, because
// their default stands for the one mode left over, SwizzleMode64kDX.
constexpr u32 kVolumeModes = 1u << SwizzleMode4kS | 1u << SwizzleMode64kS | 1u << SwizzleMode64kST |
                             1u << SwizzleMode4kSX | 1u << SwizzleMode64kZX |
                             1u << SwizzleMode64kSX | 1u << SwizzleMode64kDX |
                             1u << SwizzleMode64kRX;

const SwizzlePatternTable* GetPictureTable(u32 swizzleMode) {
  switch (swizzleMode) {
    case SwizzleMode256bS:
      return &SwizzlePatterns256bS;
    case SwizzleMode256bD:
      return &SwizzlePatterns256bD;
    case SwizzleMode4kS:
      return &SwizzlePatterns4kS;
    case SwizzleMode4kD:
      return &SwizzlePatterns4kD;
    case SwizzleMode4kSX:
      return &SwizzlePatterns4kSX;
    case SwizzleMode4kDX:
      return &SwizzlePatterns4kDX;
    case SwizzleMode64kS:
      return &SwizzlePatterns64kS;
    case SwizzleMode64kD:
      return &SwizzlePatterns64kD;
    case SwizzleMode64kST:
      return &SwizzlePatterns64kST;
    case SwizzleMode64kDT:
      return &SwizzlePatterns64kDT;
    case SwizzleMode64kSX:
      return &SwizzlePatterns64kSX;
    default:
      return &SwizzlePatterns64kDX;
  }
}

const SwizzlePatternTable* GetVolumeTable(u32 swizzleMode) {
  switch (swizzleMode) {
    case SwizzleMode4kS:
      return &VolumePattern4kS;
    case SwizzleMode4kSX:
      return &VolumePattern4kSX;
    case SwizzleMode64kS:
      return &VolumePattern64kS;
    case SwizzleMode64kST:
      return &VolumePattern64kST;
    case SwizzleMode64kSX:
      return &VolumePattern64kSX;
    default:
      return &VolumePattern64kDX;
  }
}

u32 CountBits(const AddrBitSetting& setting) {
  return u32(std::popcount(setting.x) + std::popcount(setting.y) + std::popcount(setting.z));
}

}  // namespace

const SwizzlePatternTable* Engine13Addressing::SelectPatternTable(u32 resourceType, u32 swizzleMode,
                                                                  u32 samples) const {
  const bool isVolume = resourceType == kResource3d;
  const u32 modes = isVolume ? kVolumeModes : kPictureModes;
  // The range check has to come first, as it keeps the shift within 32 bits.
  if (swizzleMode >= SwizzleModeNone || (modes >> swizzleMode & 1) == 0) return nullptr;
  // A volume counts as one sample, which leads the two modes below to their first table.
  if (isVolume) samples = 1;

  static constexpr const SwizzlePatternTable* kColour[] = {
      &SwizzlePatterns64kRX1, &SwizzlePatterns64kRX2, &SwizzlePatterns64kRX4,
      &SwizzlePatterns64kRX8};
  static constexpr const SwizzlePatternTable* kDepth[] = {
      &ZXPattern64k1Sample, &ZXPattern64k2Samples, &ZXPattern64k4Samples, &ZXPattern64k8Samples};
  constexpr u32 kMaxSamples = 8;
  // These two modes have a table per sample count and must be caught here, or the functions below
  // would give them their default table.
  if (swizzleMode == SwizzleMode64kRX || swizzleMode == SwizzleMode64kZX) {
    if (samples > kMaxSamples) return nullptr;
    const auto& tables = swizzleMode == SwizzleMode64kRX ? kColour : kDepth;
    return tables[samples == 1 ? 0 : samples == 2 ? 1 : samples == 4 ? 2 : 3];
  }
  return isVolume ? GetVolumeTable(swizzleMode) : GetPictureTable(swizzleMode);
}

SwizzlePattern Engine13Addressing::SelectPatternRow(u32 resourceType, u32 swizzleMode,
                                                    u32 elementBytesLog2, u32 samples) const {
  const SwizzlePatternTable* const table = SelectPatternTable(resourceType, swizzleMode, samples);
  if (table == nullptr) return {};
  // Without pipe XOR the row is simply log2 of the element bytes. With it the pipe layout counts
  // too, so the index is computed from both.
  return table->Row(HasMode(swizzleMode, ModePipeXor)
                        ? GetPatternRowIndex(pipeInterleaveLog2_, pipeCountLog2_, elementBytesLog2)
                        : elementBytesLog2);
}

bool Engine13Addressing::BuildEquation(u32 resourceType, u32 swizzleMode, u32 elementBytesLog2,
                                       SwizzleEquation* out) const {
  const SwizzlePattern row = SelectPatternRow(resourceType, swizzleMode, elementBytesLog2, 1);
  if (row.empty()) return false;
  ConvertPatternToEquation(resourceType, swizzleMode, elementBytesLog2, row, out);
  return true;
}

// Each offset bit has one coordinate bit that is the plain term of no other one. All others become
// its XOR terms.
void Engine13Addressing::ConvertPatternToEquation(u32 resourceType, u32 swizzleMode,
                                                  u32 elementBytesLog2, SwizzlePattern row,
                                                  SwizzleEquation* out) const {
  const u32 bitCount = SwizzleModeBlockLog2(swizzleMode);
  *out = {};
  out->numBits = bitCount;
  // The lowest offset bits count bytes within an element, and X terms count in bytes as well. With
  // 4-byte elements, bits 0 and 1 are X0 and X1, and makeTerm turns bit 0 of a pattern's x into
  // X2.
  for (u32 i = 0; i < elementBytesLog2; ++i) out->addr[i] = {1, EquationTerm::kX, u8(i)};

  const auto makeTerm = [=](EquationTerm::Channel channel, u16 mask) -> EquationTerm {
    // A term holds one coordinate bit, the highest in mask. mask must not be 0, or the subtraction
    // wraps.
    const u32 highest = u32(std::bit_width(mask)) - 1;
    return {1, u8(channel), u8(channel == EquationTerm::kX ? highest + elementBytesLog2 : highest)};
  };
  const auto addXor = [&](u32 i, EquationTerm::Channel channel, u16 mask) {
    if (mask == 0) return;
    // There is room for two XOR terms per offset bit, and xor1 is filled first.
    EquationTerm& slot = out->xor1[i].isValid ? out->xor2[i] : out->xor1[i];
    slot = makeTerm(channel, mask);
  };
  AddrBitSetting plain;  // the coordinate bits that are plain terms
  const auto setPlain = [&](u32 i, const AddrBitSetting& bit) {
    if (bit.x != 0) {
      out->addr[i] = makeTerm(EquationTerm::kX, bit.x);
    } else if (bit.y != 0) {
      out->addr[i] = makeTerm(EquationTerm::kY, bit.y);
    } else if (bit.z != 0) {
      out->addr[i] = makeTerm(EquationTerm::kZ, bit.z);
    }
    plain.x |= bit.x;
    plain.y |= bit.y;
    plain.z |= bit.z;
  };

  // Bits beyond the block belong to no plain term.
  constexpr u32 kMaxBits = SwizzleEquation::kMaxBits;
  AddrBitSetting open[kMaxBits];
  BlockExtents block;
  ComputeBlockDims(8u << elementBytesLog2, 1, resourceType, swizzleMode, &block);
  for (u32 i = elementBytesLog2; i < bitCount; ++i) {
    // A lone bit needs no solving. These rows give the first plain terms, from which the loop
    // below works.
    if (CountBits(row[i]) <= 1) {
      setPlain(i, row[i]);
      continue;
    }
    // Block sizes are powers of two, so the masks keep the bits inside the block: at a width of
    // 128 the mask is 0x7F, and bit 7 of x lands in beyond.
    open[i] = {u16(row[i].x & (block.width - 1)), u16(row[i].y & (block.height - 1)),
               u16(row[i].z & (block.depth - 1))};
    const AddrBitSetting beyond = row[i] ^ open[i];
    if (IsLayered(resourceType, swizzleMode) && beyond.z != 0) {
      // Z goes straight to xor2, which leaves xor1 free for X or Y.
      out->xor2[i] = makeTerm(EquationTerm::kZ, beyond.z);
    }
    addXor(i, EquationTerm::kX, beyond.x);
    addXor(i, EquationTerm::kY, beyond.y);
    if (!IsLayered(resourceType, swizzleMode)) addXor(i, EquationTerm::kZ, beyond.z);
  }
  // Suppose an offset bit has X3 and Y4 open, and Y4 is already plain elsewhere. One pass moves Y4
  // to an XOR term, the next finds X3 alone and makes it plain, which may settle other offset bits
  // in turn. The loop ends because a new pass needs a change, and a change takes at least one bit
  // out of open.
  for (bool hasChanged = true; hasChanged;) {
    hasChanged = false;
    for (u32 i = elementBytesLog2; i < bitCount; ++i) {
      if (open[i].IsEmpty()) continue;
      if (CountBits(open[i]) == 1) {
        setPlain(i, open[i]);
        open[i] = {};
        hasChanged = true;
        continue;
      }
      const AddrBitSetting known = {u16(open[i].x & plain.x), u16(open[i].y & plain.y),
                                    u16(open[i].z & plain.z)};
      addXor(i, EquationTerm::kX, known.x);
      addXor(i, EquationTerm::kY, known.y);
      addXor(i, EquationTerm::kZ, known.z);
      open[i] ^= known;
      hasChanged = hasChanged || !known.IsEmpty();
    }
  }
}

}  // namespace roz
