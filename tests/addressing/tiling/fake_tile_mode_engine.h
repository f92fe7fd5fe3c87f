#pragma once

#include "addressing/bit_math.h"
#include "addressing/tiling/tile_mode_addressing.h"
#include "platform/rounding.h"

namespace roz {

// Pads to one macro tile, and shows what reached it.
class FakeTileModeEngine final : public TileModeAddressing {
 public:
  using TileModeAddressing::libFlags_;
  using TileModeAddressing::rowBytes_;

  static constexpr u32 kMacroTileIndex = 10;  // the only index that it knows

  MacroTileDims macro = {128, 32, 8192};
  u32 sliceAlign = 1, resultFlags = 0;
  mutable SurfaceInfoInput seen;
  mutable u32 reductions = 0;

  u64 ComputeMaxAlignment() const override { return 0; }

  u32 ComputeSurfaceInfo(const SurfaceInfoInput& in, SurfaceInfoOutput& out) const override {
    seen = in;
    out.tileMode = in.tileMode;
    out.resultFlags = resultFlags;
    out.pitch = RoundUp(in.width, 8);
    out.height = RoundUp(in.height, 8);
    out.depth = RoundUp(in.numSlices, sliceAlign);
    out.surfSize = u64(out.pitch) * out.height * out.depth * in.bitsPerPixel / 8;
    return SurfAddrOk;
  }

  bool ComputeMacroTileDims(const SurfaceInfoInput&, MacroTileDims* out) const override {
    *out = macro;
    return true;
  }

  u32 ComputeSecondImageSwizzle(const SurfaceInfoOutput&) const override { return 5; }

  u32 GetMacroModeIndex(u32 tileIndex, u32 surfaceFlags, u32 bitsPerElement, u32 fragments,
                        TileInfo*, u32* tileMode, u32* tileType) const override {
    if (tileIndex != kMacroTileIndex) return kNoMacroMode;
    *tileMode = kTileModeMacro;
    return 2;
  }

 private:
  void ReduceForBaseAlign(SurfaceInfoInput*) const override { ++reductions; }
  u32 GetChipClass(u32 family, u32 revision) override { return 7; }
  bool InitFromConfig(const SurfAddrCreateInput&) override { return true; }
};

}  // namespace roz
