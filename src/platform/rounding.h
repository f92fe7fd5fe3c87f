#pragma once

#include <bit>

#include "platform/types.h"

namespace roz {

// Values from 0 on; `unit` may be any number above 0. The result has the type of their sum.
template <class Value, class Unit>
constexpr auto DivideUp(Value value, Unit unit) {
  return value / unit + (value % unit != 0);
}

template <class Value, class Unit>
constexpr auto RoundUp(Value value, Unit unit) {
  return DivideUp(value, unit) * unit;
}

constexpr u32 Log2(u32 powerOfTwo) { return u32(std::countr_zero(powerOfTwo)); }

}  // namespace roz
