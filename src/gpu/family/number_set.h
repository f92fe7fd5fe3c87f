#pragma once

#include <initializer_list>

#include "platform/types.h"

namespace roz {

// Tables name what is switched on by its numbers, 0 to 63: bit n stands for n.
constexpr u64 NumberSet(std::initializer_list<u32> numbers) {
  u64 set = 0;
  for (const u32 number : numbers) set |= u64(1) << number;
  return set;
}

constexpr bool Contains(u64 set, u32 number) { return number < 64 && (set >> number & 1) != 0; }

}  // namespace roz
