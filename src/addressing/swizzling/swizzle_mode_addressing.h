#pragma once

#include "addressing/surface_addressing.h"
#include "addressing/swizzle_equation.h"
#include "addressing/swizzling/swizzle_mode.h"

namespace roz {

enum ResourceType : u32 { kResource1d = 0, kResource2d, kResource3d };

// The engines that describe a surface by a swizzle mode: blocks of 256 bytes to 64 KiB and more.
class SwizzleModeAddressing : public SurfAddressing {
 public:
  u32 GetEquationTable(const SwizzleEquation** table) const override;

  // Where the equation of one-sample surfaces stands in the table; -1: there is none.
  i32 FindEquation(u32 resourceType, u32 swizzleMode, u32 elementBytesLog2) const;

 protected:
  static constexpr u32 kMaxEquations = 320, kElementSizes = 5;

  explicit SwizzleModeAddressing(const SwizzleModeTable& modes) : modes_(modes) {}

  // False: one of the fields has an unknown code, and is 0.
  bool DecodeAddrConfig(u32 addrConfig);

  void ClearEquations();

  const SwizzleModeTable& modes_;

  u32 pipeCountLog2_ = 0, pipeInterleaveLog2_ = 0, bankCountLog2_ = 0, fragmentLimitLog2_ = 0;
  u32 engineCountLog2_ = 0, unitsPerEngineLog2_ = 0;

  SwizzleEquation equationTable_[kMaxEquations];
  u32 equationCount_ = 0;
  i32 equationIndexTable_[2][SwizzleModeNone][kElementSizes] = {};  // from kResource2d on
};

}  // namespace roz
