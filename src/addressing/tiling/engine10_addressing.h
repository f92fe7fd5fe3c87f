#pragma once

#include "addressing/swizzle_equation.h"
#include "addressing/tiling/tiled_addressing.h"

namespace roz {

struct TileTableEntry {
  u32 tileMode = 0, tileType = 0;
  TileInfo tileInfo;
  bool operator==(const TileTableEntry&) const = default;
};

// A surface of 32-bit (depth) or 4-bit (mask) entries, one for each 8 x 8 tile of another surface
struct MetaSurface {
  bool isMask = false;
  bool hasClassAlign = false;  // padded as this GPU wants it for its texture units
  u32 pitch = 0, height = 0;   // elements of the surface that it belongs to
  TileInfo tileInfo;
};

// GPU family 110. The client's tile table says how each kind of surface is tiled; a surface names
// or is given an entry of it.
class AddressingEngine10 : public TiledAddressing {
 public:
  u64 ComputeMaxAlignment() const override;
  u32 GetEquationTable(const SwizzleEquation** table) const override;

  u32 ComputeSurfaceInfo(const SurfaceInfoInput&, SurfaceInfoOutput&) const override;
  u32 ConvertTileInfo(const ConvertTileInfoRequest&, ConvertTileInfoAnswer&) const override;
  u32 SetupTileInfoByIndex(u32 bitsPerElement, u32 tileIndex, u32 macroModeIndex, TileInfo*,
                           u32* tileMode, u32* tileType) const override;
  u32 LookupTileIndex(const TileInfo&, u32 tileMode, u32 tileType, u32 current) const override;

  // The entry of a tile, and back. False: there can't be one.
  bool ComputeMetaAddrFromCoord(const MetaSurface&, const ElementCoord&, ElementAddr*) const;
  bool ComputeMetaCoordFromAddr(const MetaSurface&, const ElementAddr&, ElementCoord*) const;

 protected:
  static constexpr u32 kMaxTileEntries = 32, kMaxEquations = 80, kElementSizes = 5;
  static constexpr u32 kLinearEntry = 8;
  static constexpr u32 kBlockBytes = 0x10000;
  static constexpr TileInfo kLinearTiles = {2, 1, 1, 1, 64, 1};  // of surfaces without an entry

  u32 GetChipClass(u32 family, u32 revision) override;
  bool InitFromConfig(const SurfAddrCreateInput&) override;
  bool DecodeConfig(const SurfAddrCreateInput&);
  bool ReadTileTable(const SurfAddrCreateInput&, TileTableEntry (*decode)(u32 word));
  void BuildEquationTable();

  u32 GetPipeCount(const TileInfo&) const override;
  u32 GetPipesOfFirstEntry() const { return GetPipeCount(tileTable_[0].tileInfo); }
  const PipeBits& GetPipeBits(const TileInfo&, bool hasOnePipeGroup) const override;
  u32 AdjustBank(u32 xTile, u32 bank, const TileInfo&) const override;

  void SetupTileSetting(const SurfaceInfoInput&, SurfaceInfoOutput& out) const override;
  virtual bool IsSameTile(const TileTableEntry&, const TileInfo&) const;  // of a macro mode

  void PreCheckSurface(SurfaceInfoInput*) const override;
  void ChooseTileMode(SurfaceInfoInput*) const override;
  static u32 ChooseTileTypeOfPicture(const SurfaceInfoInput&);
  void PreAdjustTileMode(SurfaceInfoInput*) const override;
  void PostAdjustTileMode(SurfaceInfoInput*) const override;
  void ReduceForBaseAlign(SurfaceInfoInput*) const override;

  bool PadsTriplesAsPixels() const override { return false; }
  u32 GetLinearPitchAlign(const SurfaceInfoInput&) const override;
  u64 ComputeLinearSliceBytes(const SurfaceInfoInput&, SurfaceInfoOutput& out) const override;
  u32 GetMicroPitchAlign(const SurfaceInfoInput&) const override;
  u64 ComputeMicroSliceBytes(const SurfaceInfoInput&, SurfaceInfoOutput& out) const override;
  void AdjustMacroAlignment(const SurfaceInfoInput&, SurfaceInfoOutput& out) const override;
  u32 GetNextLevelWidth(const SurfaceInfoInput&, const SurfaceInfoOutput&) const override;

  virtual u32 GetMetaAlign(u32 pipeConfig) const;  // elements, in both directions

  TileTableEntry tileTable_[kMaxTileEntries];
  u32 tileTableCount_ = 0;

  // Set by the family and revision
  bool rotatesPipes_ = false;  // the order of the pipe bits of 16 pipes

 private:
  struct EquationKey;
  struct MetaLayout;

  // The block that an equation covers, in elements
  struct EquationBlock {
    u32 width = 0, height = 0, slices = 0;
  };

  u32 ChooseTileIndex(const SurfaceInfoInput&, u32 tileType) const;
  bool DescribeEquation(u32 sizeLog2, u32 tileIndex, EquationKey*) const;
  i32 AddEquation(const EquationKey&);
  i32 FindEquation(const SurfaceInfoInput&, const SurfaceInfoOutput&) const;
  bool DescribeMetaSurface(const MetaSurface&, MetaLayout*) const;

  SwizzleEquation equationTable_[kMaxEquations];
  EquationBlock equationBlocks_[kMaxEquations];
  u32 equationCount_ = 0;
  i32 equationIndexTable_[kElementSizes][kMaxTileEntries] = {};  // -1: none

  // Chip class 5: of depth surfaces that don't fill whole 64 KiB blocks
  i32 depthEquations_[kElementSizes] = {};
};

// Pipes of a family from a revision on, before its tile table names them
u32 GetEngine10Pipes(u32 family, u32 revision);

}  // namespace roz
