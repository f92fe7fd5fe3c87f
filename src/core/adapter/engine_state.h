#pragma once

#include "platform/types.h"

namespace roz {

// What the kernel driver's power management is told of the engines' load.
enum EngineState : u32 {
  kEngineStateNone = 0,
  kEngineStateLight = 0x10001,
  kEngineStateMedium = 0x10002,
  kEngineStateHeavy = 0x18003,
  kEngineStateHighest = 0x18004
};

}  // namespace roz
