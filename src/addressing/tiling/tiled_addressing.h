#pragma once

#include "addressing/tiling/addressed_surface.h"
#include "addressing/tiling/pipe_table.h"
#include "addressing/tiling/tile_mode_addressing.h"

namespace roz {

// The layout that engines 8 and 10 share: macro tiles by the six numbers of a TileInfo. The classes
// choose these numbers, and say how coordinates choose the pipe.
class TiledAddressing : public TileModeAddressing {
 public:
  u32 ComputeSurfaceInfo(const SurfaceInfoInput&, SurfaceInfoOutput&) const override;
  bool ComputeMacroTileDims(const SurfaceInfoInput&, MacroTileDims*) const override;
  virtual u32 ComputeSurfaceInfoBrief(const BriefSurfaceInput&, BriefSurfaceOutput&) const;
  u32 ConvertTileInfo(const ConvertTileInfoRequest&, ConvertTileInfoAnswer&) const override;

  // The entry of the tile table that gives these tiles, `current` if it does
  virtual u32 LookupTileIndex(const TileInfo&, u32 tileMode, u32 tileType, u32 current) const {
    return kNoTileIndex;
  }

  // Element addresses, and back
  virtual u32 ComputeAddrFromCoord(const AddressedSurface&, const ElementCoord&,
                                   ElementAddr*) const;
  virtual u32 ComputeCoordFromAddr(const AddressedSurface&, const ElementAddr&,
                                   ElementCoord*) const;

  // A tile swizzle is an address offset in units of 256 bytes.
  BankPipeSwizzle SplitTileSwizzle(u32 tileSwizzle, const TileInfo&) const;
  u32 CombineBankPipeSwizzle(const BankPipeSwizzle&, const TileInfo&, u64 baseAddress) const;
  u32 ComputeSliceSwizzle(u32 tileMode, u32 baseSwizzle, u32 slice, u64 baseAddress,
                          const TileInfo&, u32* tileSwizzle) const;
  enum SwizzleOption : u32 { kSwizzleInOrder = 1, kSwizzleHalfTheBanks = 2 };
  u32 ComputeBaseSwizzle(u32 options, u32 surfaceIndex, u32 tileMode, const TileInfo*) const;
  u32 ComputeSecondImageSwizzle(const SurfaceInfoOutput&) const override;

  // Metadata of 8 x 8 tiles
  u64 ComputeMetaBytes(u32 pitch, u32 height, u32 bitsPerTile, u32 slices, u64* sliceBytes) const;
  u32 ComputeMetaBaseAlign(bool hasBanks, const TileInfo*) const;

 protected:
  // Codes of the client's memory configuration; false: unknown
  bool DecodeBanks(const SurfAddrCreateInput&);

  virtual u32 GetPipeCount(const TileInfo&) const { return pipes_; }
  virtual const PipeBits& GetPipeBits(const TileInfo&, bool hasOnePipeGroup) const = 0;
  virtual u32 AdjustBank(u32 xTile, u32 bank, const TileInfo&) const { return bank; }

  // Fills in what the surface leaves open of the TileInfo in `out`, and the tile type and index.
  virtual void SetupTileSetting(const SurfaceInfoInput&, SurfaceInfoOutput& out) const = 0;

  // How the classes differ in their sizes. Alignments, pitch and height are in `out`; the pitch may
  // grow. Results are the bytes of a slice.
  virtual bool PadsTriplesAsPixels() const { return true; }  // linear three-component surfaces
  virtual u32 GetLinearPitchAlign(const SurfaceInfoInput&) const;
  virtual u64 ComputeLinearSliceBytes(const SurfaceInfoInput&, SurfaceInfoOutput& out) const;
  virtual u32 GetMicroPitchAlign(const SurfaceInfoInput&) const;
  virtual u64 ComputeMicroSliceBytes(const SurfaceInfoInput&, SurfaceInfoOutput& out) const;

  virtual bool IsTileInfoSupported(const TileInfo&) const { return true; }
  virtual bool CheckMacroAlignment(const SurfaceInfoInput&, u32 tileBytes, TileInfo*) const {
    return true;
  }
  virtual void AdjustMacroAlignment(const SurfaceInfoInput&, SurfaceInfoOutput& out) const {}
  virtual u32 ReduceTileThickness(u32 tileMode, u32 slices) const;
  virtual u32 GetNextLevelWidth(const SurfaceInfoInput&, const SurfaceInfoOutput&) const = 0;

  // A micro-tiled mode when the surface is below a macro tile; it may also get thinner.
  u32 DegradeMacroTileMode(const SurfaceInfoInput&, const SurfaceInfoOutput&) const;

  u32 GetInterleaveFactor(u32 bytes) const;  // how many times `bytes` fill a pipe's share

  u32 ComputePipeFromCoord(const AddressedSurface&, const ElementCoord&) const;

  // Of chips that keep only fragments in memory, from class 4 on
  bool StoresFragments() const { return chipClass_ >= 4; }

  // A stencil surface may share the layout.
  static bool HasStencilBeside(const SurfaceInfoInput& surface) {
    return (surface.surfaceFlags & (kSurfaceDepth | kSurfaceNoStencil)) == kSurfaceDepth;
  }

  u32 ranks_ = 0;
  u32 bankCount_ = 0;  // of all ranks
  u32 bankInterleave_ = 1;

 private:
  struct MacroSurface;

  u32 ComputeLayout(const SurfaceInfoInput&, SurfaceInfoOutput&) const;
  void ComputeLinearLayout(const SurfaceInfoInput&, SurfaceInfoOutput&) const;
  void ComputeMicroLayout(const SurfaceInfoInput&, SurfaceInfoOutput&) const;
  bool ComputeMacroLayout(const SurfaceInfoInput&, SurfaceInfoOutput&) const;
  bool ComputeMacroAlignments(const SurfaceInfoInput&, SurfaceInfoOutput&) const;
  bool HasUnevenMipLevel(const SurfaceInfoInput&, const SurfaceInfoOutput&) const;
  void CheckMipTailTiling(const SurfaceInfoInput&, u32 pixelHeight, SurfaceInfoOutput&) const;

  struct MaskFormat {
    u32 bitsPerElement = 0, numSamples = 0;
  };
  MaskFormat GetMaskFormat(const BriefSurfaceInput&) const;

  bool PrepareAddressing(const AddressedSurface&, AddressedSurface* prepared) const;
  u64 ComputeMacroAddr(const AddressedSurface&, const ElementCoord&, u64 elementBits) const;
  ElementCoord FindMacroElement(const AddressedSurface&, const ElementAddr&) const;
  u32 ComputeBank(const AddressedSurface&, const ElementCoord&, u32 sampleSlice) const;
};

}  // namespace roz
