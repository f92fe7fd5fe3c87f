#pragma once

#include "addressing/tiling/engine10_addressing.h"

namespace roz {

// Compression data of a macro-tiled surface: a byte for each 256 of the surface
struct DataMetaInfo {
  u64 bytes = 0;
  u64 splitBytes = 0;  // of the samples that share a tile; 0: can't be told apart
  u32 baseAlign = 0;
  bool hasWholeBanks = false, hasWholePipes = false;  // without padding
};

// GPU families 120 to 135. The banks of a macro tile come from a second table, by the bytes of the
// surface's micro tiles.
class AddressingEngine10B final : public AddressingEngine10 {
 public:
  u64 ComputeMaxAlignment() const override;

  u32 ComputeSurfaceInfo(const SurfaceInfoInput&, SurfaceInfoOutput&) const override;
  u32 ComputeSurfaceInfoBrief(const BriefSurfaceInput&, BriefSurfaceOutput&) const override;
  u32 SetupTileInfoByIndex(u32 bitsPerElement, u32 tileIndex, u32 macroModeIndex, TileInfo*,
                           u32* tileMode, u32* tileType) const override;
  u32 LookupTileIndex(const TileInfo&, u32 tileMode, u32 tileType, u32 current) const override;
  u32 GetMacroModeIndex(u32 tileIndex, u32 surfaceFlags, u32 bitsPerElement, u32 fragments,
                        TileInfo*, u32* tileMode, u32* tileType) const override;

  // Metadata of families 130 and 135
  u32 ComputeDataMetaInfo(u32 bitsPerElement, u32 samples, u64 surfSize, u32 tileMode,
                          const TileInfo&, DataMetaInfo*) const;
  // Of the 8 x 8 tile that a byte of the surface belongs to: 4 bits, and 32
  u32 ComputeMaskMetaAddr(u64 surfaceByte, u32 bitsPerElement, const TileInfo&, ElementAddr*) const;
  u32 ComputeDepthMetaAddr(u64 surfaceByte, u32 bitsPerElement, const TileInfo&,
                           ElementAddr*) const;

 private:
  static constexpr u32 kMaxMacroModes = 16;
  static constexpr u32 kMicroDepthEntry = 5;  // the macro-tiled ones stand before it

  u32 GetChipClass(u32 family, u32 revision) override;
  bool InitFromConfig(const SurfAddrCreateInput&) override;
  bool ReadMacroModeTable(const SurfAddrCreateInput&);

  u32 ChooseTileType(const SurfaceInfoInput&) const;
  u32 ChooseTileIndex(const SurfaceInfoInput&, u32 tileType, bool splitsTiles) const;
  void SetupTileSetting(const SurfaceInfoInput&, SurfaceInfoOutput& out) const override;
  bool IsSameTile(const TileTableEntry&, const TileInfo&) const override;
  u32 ReduceTileThickness(u32 tileMode, u32 slices) const override { return tileMode; }
  u32 GetSplitBytes(const TileTableEntry&, u32 bitsPerElement) const;
  u32 GetMacroTileBytes(u32 tileIndex, const SurfaceInfoInput&) const;
  bool IsTileSplitCompatible(const SurfaceInfoInput&, const SurfaceInfoOutput&) const;

  u32 MatchDepthTiling(const SurfaceInfoInput&, SurfaceInfoOutput& out) const;
  u32 FindCompatibleDepthIndex(const SurfaceInfoInput&, const SurfaceInfoOutput&) const;

  void ChooseTileMode(SurfaceInfoInput*) const override;
  void PreAdjustTileMode(SurfaceInfoInput*) const override;
  void PostAdjustTileMode(SurfaceInfoInput*) const override;
  void ReduceForBaseAlign(SurfaceInfoInput*) const override;
  void PadExtraHook(const SurfaceInfoInput&, SurfaceInfoOutput& out) const override;
  void AdjustMacroAlignment(const SurfaceInfoInput&, SurfaceInfoOutput& out) const override;

  u32 GetMetaAlign(u32 pipeConfig) const override;
  u64 MapMetaAddr(u64 surfaceByte, u32 bitsPerElement, u32 bitsPerTile, const TileInfo&) const;

  TileInfo macroModeTable_[kMaxMacroModes];  // without a pipe configuration
  u32 macroModeCount_ = 0;

  // Thick surfaces keep the thin tile type that they ask for.
  bool mayThickBeThin_ = false;

  // Set by the family and revision
  bool isThickAlwaysThin_ = false;  // no tile type of their own for thick surfaces
  bool isLaterFamily_ = false;      // 130 and 135: metadata operations
  bool padsForeignPipes_ = false;   // block surfaces that are tiled for other pipes
};

}  // namespace roz
