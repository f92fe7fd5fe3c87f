#include "addressing/swizzling/engine13b_addressing.h"

#include <algorithm>

#include "core/first_form.h"

namespace roz {

u32 Engine13AddressingB::GetChipClass(u32 family, u32 revision) {
  isEarly141_ = family == 141 && revision < 40;
  isEarly142_ = family == 142 && revision >= 1 && revision <= 130;
  return 8;
}

// Fields with an unknown code stay 0 here.
bool Engine13AddressingB::InitFromConfig(const SurfAddrCreateInput& in) {
  DecodeAddrConfig(in.addrConfig);
  varBlockLog2_ = std::clamp(in.varBlockLog2, 17u, 20u);
  BuildEquationTable();
  return true;
}

u64 Engine13AddressingB::ComputeMaxAlignment() const {
  ROZ_FIRST_FORM();
  return 0x10000;
}

}  // namespace roz
