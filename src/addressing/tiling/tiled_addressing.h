#pragma once

#include "addressing/tiling/tile_mode_addressing.h"

namespace roz {

// The layout that engines 8 and 10 share: macro tiles by the six numbers of a TileInfo.
class TiledAddressing : public TileModeAddressing {
 public:
  u32 ComputeSurfaceInfo(const SurfaceInfoInput&, SurfaceInfoOutput&) const override;
  bool ComputeMacroTileDims(const SurfaceInfoInput&, MacroTileDims*) const override;
  u32 ComputeSecondImageSwizzle(const SurfaceInfoOutput&) const override;
  u32 ConvertTileInfo(const ConvertTileInfoRequest&, ConvertTileInfoAnswer&) const override;

 protected:
  // Codes of the client's memory configuration; false: unknown
  bool DecodeBanks(const SurfAddrCreateInput&);

  u32 ranks_ = 0;
  u32 bankCount_ = 0;  // of all ranks
  u32 bankInterleave_ = 1;
};

}  // namespace roz
