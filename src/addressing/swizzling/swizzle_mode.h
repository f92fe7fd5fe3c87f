#pragma once

#include <array>

#include "platform/types.h"

namespace roz {

// Block size, then Z depth, S standard, D display, R colour target. X modes spread blocks over the
// pipes, T modes only what is in a block.
enum SwizzleMode : u32 {
  SwizzleModeLinear = 0,
  SwizzleMode256bS,
  SwizzleMode256bD,
  SwizzleMode256bR,
  SwizzleMode4kZ,
  SwizzleMode4kS,
  SwizzleMode4kD,
  SwizzleMode4kR,
  SwizzleMode64kZ = 8,
  SwizzleMode64kS,
  SwizzleMode64kD,
  SwizzleMode64kR,
  SwizzleModeVarZ,
  SwizzleModeVarS,
  SwizzleModeVarD,
  SwizzleModeVarR,
  SwizzleMode64kZT = 16,
  SwizzleMode64kST,
  SwizzleMode64kDT,
  SwizzleMode64kRT,
  SwizzleMode4kZX,
  SwizzleMode4kSX,
  SwizzleMode4kDX,
  SwizzleMode4kRX,
  SwizzleMode64kZX = 24,
  SwizzleMode64kSX,
  SwizzleMode64kDX,
  SwizzleMode64kRX,
  SwizzleModeVarZX,
  SwizzleModeVarSX,
  SwizzleModeVarDX,
  SwizzleModeVarRX,
  SwizzleModeNone = 32,  // nobody gave one; linear too
  kSwizzleModeCount = 33
};

// What a mode means to the layouts; 0: the family doesn't offer it
enum SwizzleModeDescriptor : u32 {
  ModeLinear = 1,
  ModeBlock256B = 2,
  ModeBlock4K = 4,
  ModeBlock64K = 8,
  ModeBlockVar = 0x10,
  ModeKindDepth = 0x20,
  ModeKindVolume = 0x40,
  ModeKindPlanar = 0x80,
  ModeKindMultisample = 0x100,
  ModePipeXor = 0x200,       // pipe and bank bits are mixed into the address
  ModeNoSurfaceXor = 0x400,  // but none of the surface's own
  ModeAltPattern = 0x800     // colour targets of families 143 and 146
};

using SwizzleModeTable = std::array<u32, kSwizzleModeCount>;

extern const SwizzleModeTable kSwizzleModes141, kSwizzleModes143;  // and families 142 and 146

}  // namespace roz
