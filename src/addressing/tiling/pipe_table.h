#pragma once

#include "platform/types.h"

namespace roz {

// Pipes of a pipe configuration of engine 10, or `otherwise` when it names none
constexpr u32 PipesOfConfig(u32 pipeConfig, u32 otherwise) {
  if (pipeConfig == 1) return 2;
  if (pipeConfig >= 5 && pipeConfig <= 8) return 4;
  if (pipeConfig >= 9 && pipeConfig <= 15) return 8;
  return pipeConfig == 17 || pipeConfig == 18 ? 16 : otherwise;
}

}  // namespace roz
