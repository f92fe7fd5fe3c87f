#pragma once

#include <array>

#include "addressing/tables/address_bit_setting.h"

namespace roz {

// Which coordinate bits, in elements, choose the pipe of an element. Unused bits are empty.
using PipeBits = std::array<AddrBitSetting, 4>;

// Pipes of a pipe configuration of engine 10, or `otherwise` when it names none
constexpr u32 PipesOfConfig(u32 pipeConfig, u32 otherwise) {
  if (pipeConfig == 1) return 2;
  if (pipeConfig >= 5 && pipeConfig <= 8) return 4;
  if (pipeConfig >= 9 && pipeConfig <= 15) return 8;
  return pipeConfig == 17 || pipeConfig == 18 ? 16 : otherwise;
}

// Some GPUs use the bits of 16 pipes in another order.
const PipeBits& PipeBitsOfConfig(u32 pipeConfig, bool isRotated);

// These configurations leave x bit 4 to the lowest bank bit, where a bank is one tile wide.
constexpr bool HasPipeBitInBank(u32 pipeConfig) { return pipeConfig == 8 || pipeConfig == 15; }

}  // namespace roz
