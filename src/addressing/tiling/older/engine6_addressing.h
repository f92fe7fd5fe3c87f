#pragma once

#include "addressing/tiling/addressed_surface.h"
#include "addressing/tiling/block_metadata.h"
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

  // Element addresses, and back
  u32 ComputeAddrFromCoord(const AddressedSurface&, const ElementCoord&, ElementAddr*) const;
  u32 ComputeCoordFromAddr(const AddressedSurface&, const ElementAddr&, ElementCoord*) const;

  u32 ComputePipeFromCoord(const ElementCoord&, u32 tileMode, u32 pipeSwizzle) const;

  // A tile swizzle is an address offset in units of 256 bytes.
  BankPipeSwizzle SplitTileSwizzle(u32 tileSwizzle) const;
  u32 CombineBankPipeSwizzle(const BankPipeSwizzle&, u64 baseAddress) const;
  u32 ComputeSliceSwizzle(u32 tileMode, u32 baseSwizzle, u32 slice, u64 baseAddress) const;
  u32 ComputeBaseSwizzle(bool inOrder, u32 surfaceIndex, u32 tileMode) const;
  u32 ComputeSecondImageSwizzle(const SurfaceInfoOutput&) const override;

  // Metadata of 8 x 8 tiles
  u32 ComputeMetaBaseAlign(bool hasClassAlign) const;
  static u32 GetMetaBlockBits(bool isHalf, bool isShort);
  u64 ComputeMetaBytes(u32 pitch, u32 height, u32 bitsPerTile, u32 slices, bool hasClassAlign,
                       u64* sliceBytes) const;
  BlockMetadata GetBlockMetadata() const;  // where the entries lie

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

  struct MacroSurface;

  u32 GetSliceRotation(u32 tileMode) const;
  u32 GetPipe(const ElementCoord&) const;
  u32 GetBank(const ElementCoord&) const;
  bool PrepareAddressing(const AddressedSurface&, AddressedSurface* prepared) const;
  u64 ComputeMacroAddr(const AddressedSurface&, const ElementCoord&, u64 elementBits) const;
  ElementCoord FindMacroElement(const AddressedSurface&, const ElementAddr&) const;

  u32 bankSwapBytes_ = 0, splitBytes_ = 0;
};

}  // namespace roz
