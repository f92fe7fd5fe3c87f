#pragma once

#include "platform/types.h"

namespace roz {

struct Guid {
  u32 data1 = 0;
  u16 data2 = 0, data3 = 0;
  u8 data4[8] = {};
  bool operator==(const Guid&) const = default;
};

}  // namespace roz
