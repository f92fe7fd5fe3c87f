#pragma once

#include "platform/types.h"

namespace roz {

// Which packets a GPU understands, named after the first family that has them so.
enum class PacketGeneration : u8 { k110, k120, k130, k141, k143 };

// Registers through which the decoder is fed.
struct DecoderRegisters {
  u32 data0 = 0x3BC4, data1 = 0x3BC5, command = 0x3BC3, start = 0x3BC6, startValue = 1;
  u32 nop = 0;                 // 0: there is none
  bool isPerInstance = false;  // counted from the decoder instance's own base
};

// First register of each decoder instance, where there is more than one.
inline constexpr u32 kDecoderInstanceBase[] = {0x7E00, 0x9000};

struct PacketForm {
  PacketGeneration generation;
  u32 allCaches;  // coherency control that writes back and invalidates everything
  DecoderRegisters decoder;
};

}  // namespace roz
