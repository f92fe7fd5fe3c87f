/*
 * Evaluates a swizzle equation bit by bit, XORing up to three coordinate bits into each bit of the
 * offset.
 */
#include "addressing/swizzle_equation.h"

namespace roz {

u32 EvaluateEquation(const SwizzleEquation& equation, u32 byteX, u32 y, u32 z) {
  // A term's channel has two bits, so z stands twice to keep the value 3 inside the array.
  const u32 coordinates[] = {byteX, y, z, z};
  const auto evaluate = [&](const EquationTerm& term) {
    return term.isValid ? coordinates[term.channel] >> term.bit & 1 : 0;
  };
  u32 offset = 0;
  for (u32 i = 0; i < equation.numBits && i < SwizzleEquation::kMaxBits; ++i) {
    offset |= (evaluate(equation.addr[i]) ^ evaluate(equation.xor1[i]) ^ evaluate(equation.xor2[i]))
              << i;
  }
  return offset;
}

}  // namespace roz
