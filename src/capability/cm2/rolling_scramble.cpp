/*
 * XORs words with a value that starts and grows as the type says, wrapping at 32 bits.
 */
#include "capability/cm2/rolling_scramble.h"

namespace roz {

namespace {

struct Values {
  u32 start = 0, increment = 0;
};

constexpr Values GetValues(u32 type) {
  switch (type) {
    case 1:
    case 4:
      return {0x5A3C9617, 0x1F3D5B79};
    case 2:
      return {0x71B2E40D, 0x2C6A9E35};
    case 5:
      return {0x3D8F6A21, 0x0B5E7C93};
    case 0x10001:
      return {0x6E15C3B8, 0x37A4D10F};
    case 0x10002:
      return {0x48D90F72, 0x15E8B64D};
    case kScrambleCapabilityFile:
      return {0x2F74B1A6, 0x39C25E8B};
    default:
      return {};  // leaves the words as they are
  }
}

}  // namespace

u32 GetScrambleStartValue(u32 type) { return GetValues(type).start; }

u32 GetScrambleIncrement(u32 type) { return GetValues(type).increment; }

RollingScramble::RollingScramble(u32 type)
    : value_(GetScrambleStartValue(type)), increment_(GetScrambleIncrement(type)) {}

// The value moves on across calls, so 3 words and then 5 give the same as 8 at once. Undoing must
// begin at the value that scrambling began with.
void RollingScramble::Apply(u32* words, u32 count) {
  for (u32 i = 0; i < count; ++i) {
    words[i] ^= value_;
    value_ += increment_;
  }
}

}  // namespace roz
