#include "addressing/tiling/older/engine6_addressing.h"

#include "addressing/bit_math.h"
#include "core/first_form.h"

namespace roz {
u32 AddressingEngine6::GetChipClass(u32 family, u32 revision) {
  switch (family) {
    case 70:
    case 71:
    case 72:
    case 75:
      libFlags_ |= kLibraryExactSlices;
      return 1;
    case 81:
    case 82:
    case 85:
      return 2;
    default:
      return 0;
  }
}

bool AddressingEngine6::InitFromConfig(const SurfAddrCreateInput& in) {
  const u32 pipes = GetField(in.addrConfig, 1, 3), banks = GetField(in.addrConfig, 4, 2);
  const u32 interleave = GetField(in.addrConfig, 6, 2), row = GetField(in.addrConfig, 8, 3);
  const u32 bankSwap = GetField(in.addrConfig, 11, 3);
  if (pipes > 3 || banks > 1 || interleave > 1 || bankSwap > 3) return false;
  pipes_ = 1u << pipes;
  banks_ = 4u << banks;
  interleaveBytes_ = 256u << interleave;
  rowBytes_ = 1024u << (row & 3);
  bankSwapBytes_ = 128u << bankSwap;
  splitBytes_ = 1024u << GetField(in.addrConfig, 14, 2);
  libFlags_ |= kLibraryUseCallerTileInfo;
  if (row >= 4) libFlags_ |= kLibraryExtraBankBit;
  return true;
}

u64 AddressingEngine6::ComputeMaxAlignment() const { return u64(pipes_) * banks_ * 8192; }

u32 AddressingEngine6::ComputeSurfaceInfo(const SurfaceInfoInput&, SurfaceInfoOutput&) const {
  ROZ_FIRST_FORM();
  return SurfAddrNotSupported;
}

bool AddressingEngine6::ComputeMacroTileDims(const SurfaceInfoInput&, MacroTileDims*) const {
  ROZ_FIRST_FORM();
  return false;
}

u32 AddressingEngine6::ComputeSecondImageSwizzle(const SurfaceInfoOutput&) const {
  ROZ_FIRST_FORM();
  return 0;
}

}  // namespace roz
