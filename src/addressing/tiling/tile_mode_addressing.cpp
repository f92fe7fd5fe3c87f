#include "addressing/tiling/tile_mode_addressing.h"

namespace roz {

u32 TileModeAddressing::GetMacroModeIndex(u32 tileIndex, u32 surfaceFlags, u32 bitsPerElement,
                                          u32 fragments, TileInfo*, u32* tileMode,
                                          u32* tileType) const {
  return kNoMacroMode;
}

}  // namespace roz
