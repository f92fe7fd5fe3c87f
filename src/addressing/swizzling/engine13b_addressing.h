#pragma once

#include "addressing/swizzling/swizzle_mode_addressing.h"

namespace roz {

// GPU families 141 and 142, whose blocks follow rules of interleaved and folded coordinate bits.
class Engine13AddressingB final : public SwizzleModeAddressing {
 public:
  Engine13AddressingB() : SwizzleModeAddressing(kSwizzleModes141) {}

  u64 ComputeMaxAlignment() const override;

 private:
  u32 GetChipClass(u32 family, u32 revision) override;
  bool InitFromConfig(const SurfAddrCreateInput&) override;
  void BuildEquationTable();

  u32 varBlockLog2_ = 0;  // bytes of a variable block

  // Early revisions align to whole blocks and display other modes.
  bool isEarly141_ = false, isEarly142_ = false;
};

}  // namespace roz
