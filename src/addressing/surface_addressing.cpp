#include "addressing/surface_addressing.h"

#include "core/first_form.h"

namespace roz {

void SurfAddressing::Destroy() { ROZ_FIRST_FORM(); }

u32 SurfAddressing::GetReportedChipClass() const {
  ROZ_FIRST_FORM();
  return {};
}

bool SurfAddressing::UsesTileIndex() const {
  ROZ_FIRST_FORM();
  return {};
}

u32 SurfAddressing::ConvertTileInfo(const ConvertTileInfoRequest&, ConvertTileInfoAnswer&) const {
  ROZ_FIRST_FORM();
  return {};
}

u32 SurfAddressing::SetupTileInfoByIndex(u32 bitsPerElement, u32 tileIndex, u32 macroModeIndex,
                                         TileInfo*, u32* tileMode, u32* tileType) const {
  ROZ_FIRST_FORM();
  return {};
}

u32 SurfAddrCreate(const SurfAddrCreateInput&, SurfAddrCreateOutput&) {
  ROZ_FIRST_FORM();
  return {};
}

u32 SurfAddrComputeSurfaceInfo(const SurfAddressing*, const SurfaceInfoInput&, SurfaceInfoOutput&) {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
