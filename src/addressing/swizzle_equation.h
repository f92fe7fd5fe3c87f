#pragma once

#include "platform/types.h"

namespace roz {

// One coordinate bit. Bits of x count bytes, not elements.
struct EquationTerm {
  enum Channel : u8 { kX, kY, kZ };

  u8 isValid : 1 = 0;
  u8 channel : 2 = kX;
  u8 bit : 5 = 0;

  constexpr bool operator==(const EquationTerm&) const = default;
};

// What the client computes element offsets with: each offset bit is the XOR of up to three
// coordinate bits.
struct SwizzleEquation {
  static constexpr u32 kMaxBits = 20;

  EquationTerm addr[kMaxBits], xor1[kMaxBits], xor2[kMaxBits];
  u32 numBits = 0;
  u32 stackedDepth = 0;
};

static_assert(sizeof(EquationTerm) == 1 && sizeof(SwizzleEquation) == 68);

// The offset inside a block; `byteX` is x times the bytes of an element.
u32 EvaluateEquation(const SwizzleEquation&, u32 byteX, u32 y, u32 z);

}  // namespace roz
