/*
 * Builds two tables of property bits per swizzle mode at compile time, a full one by arithmetic on
 * the mode number and a second one that copies a selection from it.
 */
#include "addressing/swizzling/swizzle_mode.h"

namespace roz {
namespace {

// Four modes to a block, one of each kind
constexpr SwizzleModeTable DescribeAllModes() {
  // The order follows the mode numbers. Mode 22 has index 22 / 4 = 5, a 4K block with pipe XOR,
  // and 22 % 4 = 2 shifts to the third kind.
  constexpr u32 kBlocks[] = {ModeBlock256B,
                             ModeBlock4K,
                             ModeBlock64K,
                             ModeBlockVar,
                             ModeBlock64K | ModePipeXor | ModeNoSurfaceXor,
                             ModeBlock4K | ModePipeXor,
                             ModeBlock64K | ModePipeXor,
                             ModeBlockVar | ModePipeXor};
  SwizzleModeTable modes = {};
  for (u32 mode = 0; mode < SwizzleModeNone; ++mode) {
    modes[mode] = kBlocks[mode / 4] | ModeKindDepth << mode % 4;
  }
  modes[SwizzleModeLinear] = modes[SwizzleModeNone] = ModeLinear;
  return modes;
}

constexpr SwizzleModeTable DescribeLaterModes() {
  constexpr SwizzleModeTable all = DescribeAllModes();
  // Modes that aren't copied keep 0, with neither a block nor a kind bit.
  SwizzleModeTable modes = {};
  for (const SwizzleMode mode :
       {SwizzleModeLinear, SwizzleMode256bS, SwizzleMode256bD, SwizzleMode4kS, SwizzleMode4kD,
        SwizzleMode64kS, SwizzleMode64kD, SwizzleMode64kST, SwizzleMode64kDT, SwizzleMode4kSX,
        SwizzleMode4kDX, SwizzleMode64kZX, SwizzleMode64kSX, SwizzleMode64kDX, SwizzleModeNone}) {
    modes[mode] = all[mode];
  }
  // Set by hand, since this mode carries ModeAltPattern in place of a kind bit.
  modes[SwizzleMode64kRX] = ModeBlock64K | ModePipeXor | ModeAltPattern;
  return modes;
}

}  // namespace

constinit const SwizzleModeTable kSwizzleModes141 = DescribeAllModes();
constinit const SwizzleModeTable kSwizzleModes143 = DescribeLaterModes();

}  // namespace roz
