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

// What applications hear about properties.
enum PropertyStatus : u32 {
  kPropertyOk = 0,
  kPropertyMissing = 0x40000000,  // there is no such property, or not for this layer
  kPropertyFailed = 0x80000000,
  kPropertyRefused = 0x80000002,     // the value
  kPropertyNotAllowed = 0x80000009,  // to read or write, now or at all
};

}  // namespace roz
