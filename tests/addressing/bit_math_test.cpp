/*
 * Checks the bit helpers at compile time, so a wrong one stops the build, and the evaluation of a
 * swizzle equation at run time.
 */
#include "addressing/bit_math.h"

#include <gtest/gtest.h>

#include "addressing/swizzle_equation.h"

namespace roz {
namespace {

// The last case has no greater power of two in 32 bits and stays at the top one.
static_assert(NextPow2(0) == 1 && NextPow2(1) == 1 && NextPow2(5) == 8 &&
              NextPow2(0x8000'0001) == 0x8000'0000);
// Values other than the small powers of two it knows give 0, as 3 and 32 do.
static_assert(Log2Small(16) == 4 && Log2Small(3) == 0 && Log2Small(32) == 0);
static_assert(PackBits(1, 0, 1, 1) == 0b1011);
static_assert(Interleave2(0b11, 0b01, 2) == 0b1011);
static_assert(ReverseBits(0b0011, 4) == 0b1100);
static_assert(FoldReverse(0b001'110, 3) == (0b110 ^ 0b100));
static_assert(FoldReverse2(0b10'01'00, 2) == (0b10 ^ 0b01));
static_assert(ExtractBits64(0xF0, 4, 7) == 0xF && ExtractBits64(~u64{0}, 0, 63) == ~u64{0});
static_assert(InsertBits64(0b1101, 0b10, 2, 2) == 0b111001);

TEST(SwizzleEquation, TermsAreCombinedBitByBit) {
  using Term = EquationTerm;
  const SwizzleEquation equation = {.addr = {{1, Term::kX, 0}, {1, Term::kY, 1}, {1, Term::kZ, 0}},
                                    .xor1 = {{}, {1, Term::kX, 3}},
                                    .xor2 = {{}, {1, Term::kZ, 1}},
                                    .numBits = 2};
  // Bit 0 is x0, and bit 1 is y1 ^ x3 ^ z1. For (8, 2, 2) all three terms of bit 1 are set, so it
  // is 1 and the result is 2.
  EXPECT_EQ(EvaluateEquation(equation, 1, 0, 0), 1u);
  EXPECT_EQ(EvaluateEquation(equation, 9, 2, 0), 1u);
  EXPECT_EQ(EvaluateEquation(equation, 8, 2, 2), 2u);
  EXPECT_EQ(EvaluateEquation(equation, 0, 0, 1), 0u);  // beyond the equation's bits
}

}  // namespace
}  // namespace roz
