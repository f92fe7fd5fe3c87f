#include "addressing/swizzling/swizzle_mode_addressing.h"

#include <algorithm>

#include "addressing/bit_math.h"

namespace roz {

u32 SwizzleModeAddressing::GetEquationTable(const SwizzleEquation** table) const {
  *table = equationTable_;
  return equationCount_;
}

i32 SwizzleModeAddressing::FindEquation(u32 resourceType, u32 swizzleMode,
                                        u32 elementBytesLog2) const {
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
  pipeInterleaveLog2_ = decode(3, 3, 3, 8);
  fragmentLimitLog2_ = decode(6, 2, 3);
  bankCountLog2_ = decode(12, 3, 4);
  engineCountLog2_ = decode(19, 2, 3);
  unitsPerEngineLog2_ = decode(26, 2, 2);
  return isValid;
}

void SwizzleModeAddressing::ClearEquations() {
  equationCount_ = 0;
  i32* const indices = &equationIndexTable_[0][0][0];
  std::fill_n(indices, sizeof(equationIndexTable_) / sizeof(*indices), -1);
}

}  // namespace roz
