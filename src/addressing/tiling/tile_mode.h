#pragma once

#include "addressing/surface_addressing.h"

namespace roz {

// Micro tiles are 8 x 8 elements. Macro modes spread them over pipes and banks, thick ones hold 4
// or 8 slices in a tile. Rotated modes shift the pipes from slice to slice, swapped ones the banks
// along a row, and the block modes serve surfaces of whole 64 KiB blocks.
enum TileMode : u32 {
  kTileModeLinear = 0,
  kTileModeLinearAligned,
  kTileModeMicro,
  kTileModeMicroThick,
  kTileModeMacro = 4,
  kTileModeMacroAspect2,
  kTileModeMacroAspect4,
  kTileModeMacroThick,
  kTileModeSwapped = 8,
  kTileModeSwappedAspect2,
  kTileModeSwappedAspect4,
  kTileModeSwappedThick,
  kTileModeRotated = 12,
  kTileModeRotatedThick,
  kTileModeRotatedSwapped,
  kTileModeRotatedSwappedThick,
  kTileModeMacroThick8 = 16,
  kTileModeRotatedThick8,
  kTileModeRowGroups,  // engine 8 only
  kTileModeBlock = 19,
  kTileModeBlockMacro,
  kTileModeBlockRotated,
  kTileModeBlockThick = 22,
  kTileModeBlockMacroThick,
  kTileModeBlockRotatedThick
};

struct TileModeProperties {
  u8 thickness = 0;  // slices in a micro tile
  bool isLinear = false, isMicro = false, isMacro = false;
  bool isRotated = false;
  bool isFixed = false;  // never exchanged for a cheaper mode
  bool swizzlesWithinMacroTile = false;
  bool swapsBanks = false;

  constexpr bool IsThick() const { return thickness > 1; }
};

// Unknown modes have no thickness, as kChooseTileMode.
const TileModeProperties& GetTileModeProperties(u32 tileMode);

// Smaller than a macro tile, or more than half as large again when padded to whole ones
bool IsMacroTileWasteful(u32 width, u32 height, u32 macroWidth, u32 macroHeight);

}  // namespace roz
