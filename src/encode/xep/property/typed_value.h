#pragma once

#include "platform/types.h"

namespace roz {

using XepPropertyId = u32;

enum class ValueType : u32 {
  Bool = 0,
  Signed = 1,
  Unsigned = 2,
  Resource = 3,  // the address of a VideoResource
  Unsigned2 = 4
};

// A property's value, as applications exchange it.
struct XepTypedValue {
  ValueType type = ValueType::Bool;
  u32 word = 0;
  u32 unused[3] = {};  // travels along
};
static_assert(sizeof(XepTypedValue) == 20);

}  // namespace roz
