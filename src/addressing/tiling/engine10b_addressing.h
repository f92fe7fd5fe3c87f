#pragma once

#include "addressing/tiling/engine10_addressing.h"

namespace roz {

// GPU families 120 to 135. The banks of a macro tile come from a second table, by the bytes of the
// surface's micro tiles.
class AddressingEngine10B final : public AddressingEngine10 {
 public:
  u64 ComputeMaxAlignment() const override;

 private:
  static constexpr u32 kMaxMacroModes = 16;

  u32 GetChipClass(u32 family, u32 revision) override;
  bool InitFromConfig(const SurfAddrCreateInput&) override;
  bool ReadMacroModeTable(const SurfAddrCreateInput&);

  TileInfo macroModeTable_[kMaxMacroModes];  // without a pipe configuration
  u32 macroModeCount_ = 0;

  // Thick surfaces keep the thin tile type that they ask for.
  bool mayThickBeThin_ = false;

  // Set by the family and revision
  bool isThickAlwaysThin_ = false;  // no tile type of their own for thick surfaces
  bool isLaterFamily_ = false;      // 130 and 135: metadata operations
};

}  // namespace roz
