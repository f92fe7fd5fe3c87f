#include "addressing/tiling/engine10b_addressing.h"

#include <algorithm>

#include "addressing/bit_math.h"

namespace roz {
namespace {

constexpr u32 kEarlierChipClass = 6, kLaterChipClass = 7;
constexpr u32 kLeastMaxAlignment = 0x10000;
constexpr u32 kThickTileIndex = 18;

// A macro entry's banks are those of its macro mode.
TileTableEntry DecodeTileWord(u32 word) {
  constexpr u8 kModes[16] = {
      kTileModeLinear,           kTileModeLinearAligned,   kTileModeMicro,
      kTileModeMicroThick,       kTileModeMacro,           kTileModeBlock,
      kTileModeBlockMacro,       kTileModeMacroThick,      kTileModeMacroThick8,
      kTileModeBlockThick,       kTileModeBlockMacroThick, kTileModeBlockRotated,
      kTileModeRotated,          kTileModeRotatedThick,    kTileModeRotatedThick8,
      kTileModeBlockRotatedThick};
  TileTableEntry entry = {.tileMode = kModes[GetField(word, 2, 4)],
                          .tileType = GetField(word, 22, 3),
                          .tileInfo = {.pipeConfig = GetField(word, 6, 5) + 1}};
  TileInfo& tiles = entry.tileInfo;
  if (!GetTileModeProperties(entry.tileMode).isMacro) {
    tiles = {2, 1, 1, 1, 64, tiles.pipeConfig};
  } else if (entry.tileType == kTileTypeDepthOrder) {
    tiles.tileSplitBytes = 64u << GetField(word, 11, 3);
  } else {
    tiles.tileSplitBytes = 1u << GetField(word, 25, 2);  // in samples
  }
  return entry;
}

}  // namespace

u32 AddressingEngine10B::GetChipClass(u32 family, u32 revision) {
  pipes_ = GetEngine10Pipes(family, revision);
  rotatesPipes_ = family == 130 && revision >= 110;
  isThickAlwaysThin_ = family == 120 && revision >= 20 && revision < 40;
  isLaterFamily_ = family >= 130;
  return isLaterFamily_ ? kLaterChipClass : kEarlierChipClass;
}

bool AddressingEngine10B::ReadMacroModeTable(const SurfAddrCreateInput& in) {
  if (in.macroTileWords == nullptr) return false;
  const u32 count = in.macroTileWordCount != 0 ? in.macroTileWordCount : kMaxMacroModes;
  macroModeCount_ = std::min(count, kMaxMacroModes);
  for (u32 i = 0; i < macroModeCount_; ++i) {
    const u32 word = in.macroTileWords[i];
    macroModeTable_[i] = {.banks = 2u << GetField(word, 6, 2),
                          .bankWidth = 1u << GetField(word, 0, 2),
                          .bankHeight = 1u << GetField(word, 2, 2),
                          .macroAspect = 1u << GetField(word, 4, 2),
                          .tileSplitBytes = 64u << i % 8};
  }
  return true;
}

bool AddressingEngine10B::InitFromConfig(const SurfAddrCreateInput& in) {
  if (!DecodeConfig(in) || !ReadTileTable(in, DecodeTileWord) || !ReadMacroModeTable(in)) {
    return false;
  }
  pipes_ = GetPipesOfFirstEntry();
  const TileTableEntry& thick = tileTable_[kThickTileIndex];
  mayThickBeThin_ = isThickAlwaysThin_ ||
                    (thick.tileMode == kTileModeMicroThick && thick.tileType == kTileTypeThin);
  BuildEquationTable();
  return true;
}

u64 AddressingEngine10B::ComputeMaxAlignment() const {
  u32 largest = kLeastMaxAlignment;
  for (const TileInfo& tiles : macroModeTable_) {
    largest = std::max(largest, tiles.banks * tiles.tileSplitBytes * tiles.bankWidth *
                                    tiles.bankHeight * GetPipesOfFirstEntry());
  }
  return largest;
}

}  // namespace roz
