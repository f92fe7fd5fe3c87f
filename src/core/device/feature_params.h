#pragma once

#include "platform/types.h"

// Levels of a feature: as a number, as one bit, and as all bits up to it.
namespace roz {

constexpr u32 FeatureIndexToBit(u32 index) {
  constexpr u32 kBits[] = {0, 1, 2, 4, 8, 64};
  return index < 6 ? kBits[index] : 0;
}

// 0 for none and for several; of deinterlacing, the number is the mode.
constexpr u32 BitFlagToIndex(u32 bit) {
  for (u32 index = 1; index < 6; ++index) {
    if (FeatureIndexToBit(index) == bit) return index;
  }
  return 0;
}

// All levels up to the highest one that is set; none at all counts as the first.
constexpr u32 FeatureBitsToLevelMask(u32 bits) {
  if (bits == 0) return 1;
  constexpr u32 kMasks[] = {0, 3, 7, 15, 31, 63};
  for (u32 index = 5; index > 0; --index) {
    if ((bits & FeatureIndexToBit(index)) != 0) return kMasks[index];
  }
  return 0;
}

}  // namespace roz
