#pragma once

#include <array>

#include "addressing/swizzle_equation.h"
#include "addressing/tables/address_bit_setting.h"

namespace roz {

// The order of the elements in a micro tile: for each bit of an element's index the coordinate bit
// that it takes, the lowest first. Bits that the tile doesn't have are empty.
using MicroTileOrder = std::array<AddrBitSetting, 9>;

MicroTileOrder GetMicroTileOrder(u32 bitsPerElement, u32 tileMode, u32 tileType);

struct MicroTilePosition {
  u32 x = 0, y = 0, slice = 0;
};

u32 GetElementIndex(const MicroTileOrder&, u32 x, u32 y, u32 slice);
MicroTilePosition FindElement(const MicroTileOrder&, u32 index);  // the inverse

}  // namespace roz
