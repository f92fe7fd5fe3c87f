#pragma once

#include "addressing/surface_addressing.h"

namespace roz {

// Every number is one that the hardware has a code for.
bool IsValidTileInfo(const TileInfo&);

// Whether macro tiles of this mode are built by a TileInfo. Some modes of engine 6 give them an
// aspect or bank swapping of their own.
bool IsMadeForTileInfo(u32 tileMode);

// Between values and register codes, the pipe configuration as it is. False: a number has no
// counterpart, and becomes the first one there is.
bool ConvertToCodes(const TileInfo& values, TileInfo* codes);
bool ConvertFromCodes(const TileInfo& codes, TileInfo* values);

// Of a macro tile, in elements; the TileInfo must be valid.
constexpr u32 GetMacroWidth(const TileInfo& tiles, u32 pipes) {
  return tiles.bankWidth * pipes * tiles.macroAspect * 8;
}

constexpr u32 GetMacroHeight(const TileInfo& tiles) {
  return tiles.bankHeight * tiles.banks * 8 / tiles.macroAspect;
}

constexpr u32 GetMacroBytes(const TileInfo& tiles, u32 pipes, u32 tileBytes) {
  return tiles.bankWidth * tiles.bankHeight * tiles.banks * pipes * tileBytes;
}

}  // namespace roz
