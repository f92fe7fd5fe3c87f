#pragma once

#include "addressing/tiling/tile_mode_addressing.h"

namespace roz {

// The GPU families before engine 8
class AddressingEngine6 final : public TileModeAddressing {
 public:
  u64 ComputeMaxAlignment() const override;

  u32 ComputeSurfaceInfo(const SurfaceInfoInput&, SurfaceInfoOutput&) const override;
  bool ComputeMacroTileDims(const SurfaceInfoInput&, MacroTileDims*) const override;
  u32 ComputeSecondImageSwizzle(const SurfaceInfoOutput&) const override;

 private:
  u32 GetChipClass(u32 family, u32 revision) override;
  bool InitFromConfig(const SurfAddrCreateInput&) override;

  u32 bankSwapBytes_ = 0, splitBytes_ = 0;
};

}  // namespace roz
