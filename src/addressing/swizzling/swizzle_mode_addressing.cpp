/*
 * Decodes the fields of an address configuration word and keeps a dense table of swizzle
 * equations, with an index by resource type, mode and element size. BuildEquationTable calls the
 * virtual BuildEquation, so it can't run in this class's constructor. The index starts as zeros,
 * so a lookup says -1 for a mode without an equation only after that call.
 */
#include "addressing/swizzling/swizzle_mode_addressing.h"

#include <algorithm>

#include "addressing/bit_math.h"
#include "platform/rounding.h"

namespace roz {

u32 SwizzleModeAddressing::GetEquationTable(const SwizzleEquation** table) const {
  *table = equationTable_;
  return equationCount_;
}

i32 SwizzleModeAddressing::FindEquation(u32 resourceType, u32 swizzleMode,
                                        u32 elementBytesLog2) const {
  // Checked before the subscripts: the index has no place for kResource1d, SwizzleModeNone or
  // elements above 16 bytes.
  const bool isKnown = (resourceType == kResource2d || resourceType == kResource3d) &&
                       swizzleMode < SwizzleModeNone && elementBytesLog2 < kElementSizes;
  return isKnown ? equationIndexTable_[resourceType - kResource2d][swizzleMode][elementBytesLog2]
                 : -1;
}

bool SwizzleModeAddressing::DecodeAddrConfig(u32 addrConfig) {
  bool isValid = true;
  const auto decode = [&](u32 position, u32 width, u32 largest, u32 base = 0) {
    const u32 code = GetField(addrConfig, position, width);
    isValid = isValid && code <= largest;
    return code <= largest ? base + code : 0;
  };
  pipeCountLog2_ = decode(0, 3, 5);
  // Code 2 gives 8 + 2 = 10, so 1024 bytes; an unknown code gives 0, which no valid one can.
  pipeInterleaveLog2_ = decode(3, 3, 3, 8);
  interleaveBytes_ = pipeInterleaveLog2_ != 0 ? 1u << pipeInterleaveLog2_ : 0;
  fragmentLimitLog2_ = decode(6, 2, 3);
  bankCountLog2_ = decode(12, 3, 4);
  engineCountLog2_ = decode(19, 2, 3);
  unitsPerEngineLog2_ = decode(26, 2, 2);
  return isValid;
}

void SwizzleModeAddressing::BuildEquationTable() {
  equationCount_ = 0;
  for (u32 type = kResource2d; type <= kResource3d; ++type) {
    for (u32 mode = 0; mode < SwizzleModeNone; ++mode) {
      for (u32 size = 0; size < kElementSizes; ++size) {
        // A failed build leaves the count alone, so the next one reuses the slot. 2 types, 32
        // modes and 5 sizes can't exceed the 320 entries.
        const bool isBuilt = modes_[mode] != 0 && !HasMode(mode, ModeLinear) &&
                             BuildEquation(type, mode, size, &equationTable_[equationCount_]);
        equationIndexTable_[type - kResource2d][mode][size] = isBuilt ? i32(equationCount_++) : -1;
      }
    }
  }
}

i32 SwizzleModeAddressing::GetEquationIndex(const E13SurfaceInfoInput& surface,
                                            E13SurfaceInfoOutput& out) const {
  const u32 bytes = surface.bitsPerElement / 8;
  // 64 bits are 8 bytes, size 3; 96 bits are 12 bytes, no power of two, so -1.
  const i32 index = std::has_single_bit(bytes)
                        ? FindEquation(surface.resourceType, surface.swizzleMode, Log2(bytes))
                        : -1;
  if (out.mipInfo == nullptr) return index;
  for (u32 level = 0; level < std::min(surface.numMipLevels, kMaxMipLevels); ++level) {
    out.mipInfo[level].equationIndex = index;
  }
  return index;
}

}  // namespace roz
