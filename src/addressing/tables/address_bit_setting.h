#pragma once

#include <array>
#include <bit>
#include <string_view>

#include "platform/types.h"

namespace roz {

// Where one bit of an offset inside a block comes from: the XOR of all bits of the element's
// coordinates and sample index that the masks name. An empty setting gives 0.
struct AddrBitSetting {
  u16 x = 0, y = 0, z = 0, s = 0;

  constexpr bool operator==(const AddrBitSetting&) const = default;
  constexpr AddrBitSetting operator^(const AddrBitSetting& other) const {
    return {u16(x ^ other.x), u16(y ^ other.y), u16(z ^ other.z), u16(s ^ other.s)};
  }
  constexpr AddrBitSetting& operator^=(const AddrBitSetting& other) {
    return *this = *this ^ other;
  }

  constexpr bool IsEmpty() const { return *this == AddrBitSetting{}; }

  constexpr u32 Evaluate(u32 elementX, u32 elementY, u32 slice, u32 sample) const {
    return std::popcount((elementX & x) ^ (elementY & y) ^ (slice & z) ^ (sample & s)) & 1;
  }
};

static_assert(sizeof(AddrBitSetting) == 8);

constexpr AddrBitSetting XBit(u32 index) { return {.x = u16(1u << index)}; }
constexpr AddrBitSetting YBit(u32 index) { return {.y = u16(1u << index)}; }
constexpr AddrBitSetting ZBit(u32 index) { return {.z = u16(1u << index)}; }

// Reads settings in the notation "0 X0 Y1 X4^Y4^Z0", bit 0 first; those that `text` lacks are
// empty. A wrong letter in a table doesn't compile.
template <u32 count>
constexpr std::array<AddrBitSetting, count> ParsePattern(std::string_view text) {
  std::array<AddrBitSetting, count> settings = {};
  u32 entry = 0, index = 0;
  u16 AddrBitSetting::*mask = nullptr;
  const auto finishBit = [&] {
    if (mask != nullptr) settings[entry].*mask ^= u16(1u << index);
    mask = nullptr;
    index = 0;
  };
  for (const char letter : text) {
    switch (letter) {
      case 'X':
        mask = &AddrBitSetting::x;
        break;
      case 'Y':
        mask = &AddrBitSetting::y;
        break;
      case 'Z':
        mask = &AddrBitSetting::z;
        break;
      case 'S':
        mask = &AddrBitSetting::s;
        break;
      case '^':
        finishBit();
        break;
      case ' ':
        finishBit();
        ++entry;
        break;
      default:
        if (letter < '0' || letter > '9') __builtin_unreachable();
        index = index * 10 + u32(letter - '0');
    }
  }
  finishBit();
  return settings;
}

}  // namespace roz
