#pragma once

#include "addressing/tiling/tile_mode.h"

namespace roz {

struct MacroTileDims {
  u32 width = 0, height = 0;  // elements
  u32 bytes = 0;
};

// The engines that describe a surface by a tile mode. The surface query runs here, the same for
// all; the classes choose modes and compute layouts.
class TileModeAddressing : public SurfAddressing {
 public:
  u32 QuerySurface(const SurfaceInfoInput&, SurfaceInfoOutput&) const;

  // The layout itself. Sizes are in elements here and in all that follows.
  virtual u32 ComputeSurfaceInfo(const SurfaceInfoInput&, SurfaceInfoOutput&) const = 0;
  virtual bool ComputeMacroTileDims(const SurfaceInfoInput&, MacroTileDims*) const = 0;
  virtual u32 ComputeSecondImageSwizzle(const SurfaceInfoOutput&) const = 0;

  // The macro-tile setting of a tile index, or kNoMacroMode: there is none, or no such index. The
  // last two may be null.
  virtual u32 GetMacroModeIndex(u32 tileIndex, u32 surfaceFlags, u32 bitsPerElement, u32 fragments,
                                TileInfo*, u32* tileMode, u32* tileType) const;

  // Exchanges a macro-tiled mode that is too large for the surface, or for its base alignment, for
  // a cheaper one.
  void OptimizeTileMode(SurfaceInfoInput*) const;

  // A thinner mode when one thick micro tile doesn't fit a memory row
  u32 DowngradeThickTileMode(u32 tileMode, u32 bitsPerElement) const;

 protected:
  // Steps of the query, on its own copy of the input
  virtual void PreCheckSurface(SurfaceInfoInput*) const {}
  virtual void ChooseTileMode(SurfaceInfoInput*) const {}  // for kChooseTileMode
  virtual void PreAdjustTileMode(SurfaceInfoInput*) const {}
  virtual void PostAdjustTileMode(SurfaceInfoInput*) const {}
  virtual void ReduceForBaseAlign(SurfaceInfoInput*) const {}  // chooses for maxBaseAlign

  u32 pipes_ = 0, banks_ = 0;
  u32 interleaveBytes_ = 0;  // a pipe's share before the next one's turn
  u32 rowBytes_ = 0;         // of a memory row
  u32 maxSamples_ = 8;

 private:
  u32 FindCheaperTileMode(SurfaceInfoInput*) const;
  u32 ResolveTileIndex(SurfaceInfoInput*, SurfaceInfoOutput*) const;
};

}  // namespace roz
