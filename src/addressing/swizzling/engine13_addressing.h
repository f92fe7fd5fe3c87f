#pragma once

#include "addressing/swizzling/swizzle_mode_addressing.h"

namespace roz {

// GPU families 143 and 146, whose blocks follow the swizzle pattern tables.
class Engine13Addressing final : public SwizzleModeAddressing {
 public:
  Engine13Addressing() : SwizzleModeAddressing(kSwizzleModes143) {}

  u64 ComputeMaxAlignment() const override;

 private:
  u32 GetChipClass(u32 family, u32 revision) override;
  bool InitFromConfig(const SurfAddrCreateInput&) override;
  void BuildEquationTable();
};

}  // namespace roz
