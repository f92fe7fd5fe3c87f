#include "addressing/swizzling/engine13_addressing.h"

namespace roz {

u32 Engine13Addressing::GetChipClass(u32 family, u32 revision) { return 9; }

bool Engine13Addressing::InitFromConfig(const SurfAddrCreateInput& in) {
  if (!DecodeAddrConfig(in.addrConfig)) return false;
  BuildEquationTable();
  return true;
}

u64 Engine13Addressing::ComputeMaxAlignment() const { return 0x10000; }

}  // namespace roz
