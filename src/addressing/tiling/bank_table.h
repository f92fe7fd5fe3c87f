#pragma once

#include <array>

#include "addressing/surface_addressing.h"
#include "addressing/tables/address_bit_setting.h"

namespace roz {

// Which bits choose the bank of an element, counted in columns and rows of bank tiles: rectangles
// of `bankWidth` micro tiles for each pipe by `bankHeight`. Unused bits are empty.
using BankBits = std::array<AddrBitSetting, 4>;

inline constexpr BankBits kBankBits[] = {ParsePattern<4>("X0^Y0"), ParsePattern<4>("X0^Y1 X1^Y0"),
                                         ParsePattern<4>("X0^Y2 X1^Y1^Y2 X2^Y0"),
                                         ParsePattern<4>("X0^Y3 X1^Y2^Y3 X2^Y1 X3^Y0")};

// `banks` is 2, 4, 8 or 16.
constexpr const BankBits& GetBankBits(u32 banks) { return kBankBits[std::countr_zero(banks) - 1]; }

}  // namespace roz
