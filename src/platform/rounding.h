#pragma once

#include <bit>
#include <type_traits>

#include "platform/types.h"

namespace roz {

// `unit` may be any number above 0. Results have 64 bits when one of the two has them, else 32.
template <class Value, class Unit>
constexpr auto DivideUp(Value value, Unit unit) {
  using Wide = std::common_type_t<Value, Unit, u32>;
  return Wide(value) / Wide(unit) + Wide(Wide(value) % Wide(unit) != 0);
}

template <class Value, class Unit>
constexpr auto RoundUp(Value value, Unit unit) {
  return DivideUp(value, unit) * unit;
}

constexpr u32 Log2(u32 powerOfTwo) { return u32(std::countr_zero(powerOfTwo)); }

}  // namespace roz
