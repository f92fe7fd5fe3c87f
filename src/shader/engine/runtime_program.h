#pragma once

#include <span>

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

struct KernelDescription {
  u32 scratchWords = 0, registers[5] = {} /*values of 0x2E12, 0x2E13, 0x2E07, 0x2E08, 0x2E09*/,
      statistics[5] = {} /*arithmetic, fetch, control flow, vector registers, export*/;
  std::span<const UserElement> userElements = {};
  std::span<const u8> code = {};
};  // without code DispatchProgram answers 0

}  // namespace roz
