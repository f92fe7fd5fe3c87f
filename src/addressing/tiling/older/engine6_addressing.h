#pragma once

#include "addressing/tiling/tile_mode_addressing.h"

namespace roz {

// The GPU families before engine 8. The tile mode and the GPU alone decide how a macro tile is put
// together.
class AddressingEngine6 final : public TileModeAddressing {
 public:
  u64 ComputeMaxAlignment() const override;

  u32 ComputeSurfaceInfo(const SurfaceInfoInput&, SurfaceInfoOutput&) const override;
  bool ComputeMacroTileDims(const SurfaceInfoInput&, MacroTileDims*) const override;
  u32 ComputeSurfaceInfoBrief(const BriefSurfaceInput&, BriefSurfaceOutput&) const;
  u32 ComputeSecondImageSwizzle(const SurfaceInfoOutput&) const override;

 private:
  struct MacroTileInfo {
    u32 width = 0, height = 0;  // elements
    u32 baseAlign = 0, pitchAlign = 0, heightAlign = 0;
  };

  u32 GetChipClass(u32 family, u32 revision) override;
  bool InitFromConfig(const SurfAddrCreateInput&) override;

  u32 ChooseEngine6TileMode(const SurfaceInfoInput&) const;
  u32 ReplaceTileMode(u32 tileMode, const SurfaceInfoInput&) const;
  u32 FitTileMode(u32 tileMode, const SurfaceInfoInput&) const;  // of mip levels

  void ComputeLinearSurfaceInfo(const SurfaceInfoInput&, SurfaceInfoOutput&) const;
  void ComputeMicroTiledSurfaceInfo(SurfaceInfoInput, SurfaceInfoOutput&) const;
  void ComputeMacroTiledSurfaceInfo(SurfaceInfoInput, u32 wantedMode, SurfaceInfoOutput&) const;
  MacroTileInfo ComputeMacroTileInfo(const SurfaceInfoInput&) const;
  u32 ComputeBankSwapWidth(const SurfaceInfoInput&) const;  // elements until banks are swapped

  u32 bankSwapBytes_ = 0, splitBytes_ = 0;
};

}  // namespace roz
