#pragma once

#include "addressing/swizzle_equation.h"
#include "addressing/tiling/tiled_addressing.h"

namespace roz {

enum TileType : u32 {
  kTileTypeDisplay = 0,
  kTileTypeThin,
  kTileTypeDepthOrder,
  kTileTypeRotated,
  kTileTypeThick
};

struct TileTableEntry {
  u32 tileMode = 0, tileType = 0;
  TileInfo tileInfo;
};

// GPU family 110. The client's tile table says how each kind of surface is tiled; a surface names
// or is given an entry of it.
class AddressingEngine10 : public TiledAddressing {
 public:
  u64 ComputeMaxAlignment() const override;
  u32 GetEquationTable(const SwizzleEquation** table) const override;

 protected:
  static constexpr u32 kMaxTileEntries = 32, kMaxEquations = 80, kElementSizes = 5;

  u32 GetChipClass(u32 family, u32 revision) override;
  bool InitFromConfig(const SurfAddrCreateInput&) override;

  bool DecodeConfig(const SurfAddrCreateInput&);
  bool ReadTileTable(const SurfAddrCreateInput&, TileTableEntry (*decode)(u32 word));
  void BuildEquationTable();
  u32 GetPipesOfFirstEntry() const;

  TileTableEntry tileTable_[kMaxTileEntries];
  u32 tileTableCount_ = 0;

  // The block that each equation covers, in elements
  struct EquationBlock {
    u32 width = 0, height = 0, slices = 0;
  };

  SwizzleEquation equationTable_[kMaxEquations];
  EquationBlock equationBlocks_[kMaxEquations];
  u32 equationCount_ = 0;
  i32 equationIndexTable_[kElementSizes][kMaxTileEntries] = {};  // -1: none
  u32 tile3EquationBase_ = 0;                                    // five more; 0: none

  // Set by the family and revision
  bool rotatesPipes_ = false;  // the order of the pipe bits of 16 pipes
};

// Pipes of a family from a revision on, before its tile table names them
u32 GetEngine10Pipes(u32 family, u32 revision);

}  // namespace roz
