#pragma once

#include <algorithm>
#include <bit>

#include "platform/types.h"

namespace roz {

// A field of a hardware word
constexpr u32 GetField(u32 word, u32 position, u32 width) {
  return word >> position & ((1u << width) - 1);
}

// `alignment` may be any number above 0.

// The smallest power of two not below `value`, at most 2^31
constexpr u32 NextPow2(u32 value) { return value > 1u << 31 ? 1u << 31 : std::bit_ceil(value); }

// Of 1 to 16; any other value counts as 1.
constexpr u32 Log2Small(u32 value) {
  return std::has_single_bit(value) && value <= 16 ? u32(std::countr_zero(value)) : 0;
}

// One number from single bits, the highest first
template <class... Bits>
constexpr u32 PackBits(Bits... bits) {
  u32 packed = 0;
  ((packed = packed << 1 | (u32(bits) & 1)), ...);
  return packed;
}

// Bits 0, 2, 4, ... from `even`, bits 1, 3, 5, ... from `odd`, `count` of each
constexpr u32 Interleave2(u32 odd, u32 even, u32 count) {
  u32 result = 0;
  for (u32 i = 0; i < count; ++i) {
    result |= (even >> i & 1) << 2 * i | (odd >> i & 1) << (2 * i + 1);
  }
  return result;
}

constexpr u32 ReverseBits(u32 value, u32 count) {
  u32 result = 0;
  for (u32 i = 0; i < count; ++i) result |= (value >> i & 1) << (count - 1 - i);
  return result;
}

// The low `count` bits, below 32, XOR the next `count` in mirrored order
constexpr u32 FoldReverse(u32 value, u32 count) {
  return (value & ((1u << count) - 1)) ^ ReverseBits(value >> count, count);
}

// The same with two groups above, whose bits alternate
constexpr u32 FoldReverse2(u32 value, u32 count) {
  const u32 above = value >> count;
  u32 even = 0, odd = 0;
  for (u32 i = 0; i < 16; ++i) {
    even |= (above >> 2 * i & 1) << i;
    odd |= (above >> (2 * i + 1) & 1) << i;
  }
  return (value & ((1u << count) - 1)) ^ ReverseBits(even, count) ^ ReverseBits(odd, count);
}

// Bits `low` to `high`, both included
constexpr u64 ExtractBits64(u64 value, u32 low, u32 high) {
  return value << (63 - high) >> (63 - high + low);
}

// Puts `count` bits, below 64, at `position`; what was there and above moves up.
constexpr u64 InsertBits64(u64 value, u64 field, u32 position, u32 count) {
  const u64 below = (u64{1} << position) - 1;
  return (value & below) | (field & ((u64{1} << count) - 1)) << position |
         (value & ~below) << count;
}

// The inverse
constexpr u64 RemoveBits64(u64 value, u32 position, u32 count) {
  const u64 below = (u64{1} << position) - 1;
  return (value & below) | (value >> count & ~below);
}

}  // namespace roz
