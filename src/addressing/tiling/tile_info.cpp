#include "addressing/tiling/tile_info.h"

#include <bit>

#include "addressing/tiling/tile_mode.h"

namespace roz {
namespace {

// Code c stands for `first` << c.
struct Field {
  u32 TileInfo::*member;
  u32 first, codeCount;
};

constexpr Field kFields[] = {{&TileInfo::banks, 2, 4},
                             {&TileInfo::bankWidth, 1, 4},
                             {&TileInfo::bankHeight, 1, 4},
                             {&TileInfo::macroAspect, 1, 4},
                             {&TileInfo::tileSplitBytes, 64, 7}};
constexpr u32 kBankFields = 4;  // the split may also be larger

bool HasCode(const Field& field, u32 value) {
  return std::has_single_bit(value) && value >= field.first &&
         value < field.first << field.codeCount;
}

}  // namespace

bool IsValidTileInfo(const TileInfo& tiles) {
  for (u32 i = 0; i < kBankFields; ++i) {
    if (!HasCode(kFields[i], tiles.*kFields[i].member)) return false;
  }
  return tiles.macroAspect <= tiles.banks && tiles.tileSplitBytes != 0;
}

bool IsMadeForTileInfo(u32 tileMode) {
  const TileModeProperties& mode = GetTileModeProperties(tileMode);
  return mode.isMacro && !mode.swapsBanks && tileMode != kTileModeMacroAspect2 &&
         tileMode != kTileModeMacroAspect4;
}

bool ConvertToCodes(const TileInfo& values, TileInfo* codes) {
  bool isKnown = true;
  codes->pipeConfig = values.pipeConfig;
  for (const Field& field : kFields) {
    const u32 value = values.*field.member;
    const bool hasCode = HasCode(field, value);
    codes->*field.member = hasCode ? u32(std::countr_zero(value / field.first)) : 0;
    isKnown &= hasCode;
  }
  return isKnown;
}

bool ConvertFromCodes(const TileInfo& codes, TileInfo* values) {
  bool isKnown = true;
  values->pipeConfig = codes.pipeConfig;
  for (const Field& field : kFields) {
    const u32 code = codes.*field.member;
    const bool hasValue = code < field.codeCount;
    values->*field.member = field.first << (hasValue ? code : 0);
    isKnown &= hasValue;
  }
  return isKnown;
}

}  // namespace roz
