#pragma once

#include "platform/types.h"

namespace roz {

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
  SwizzleModeNone = 32 /*nobody gave one; linear too*/,
  kSwizzleModeCount = 33
};

}  // namespace roz
