/*
 * Finds the tile table entry of a surface and derives its macro tile from it. SetupTileSetting
 * leads: it settles the tile type, picks an entry, moves to a neighbour if a block doesn't fit,
 * and then lets GetMacroModeIndex join the entry with a row of the macro mode table. That row
 * depends on the bytes of a micro tile after splitting, so the same entry gives different banks
 * for different element sizes. Splits are limited to rowBytes_ along the way, and
 * IsTileSplitCompatible tells whether that limit would cut a tile.
 */
#include <algorithm>
#include <bit>

#include "addressing/tiling/engine10b_addressing.h"
#include "addressing/tiling/tile_info.h"

namespace roz {
namespace {

constexpr u32 kDepthOrStencil = kSurfaceDepth | kSurfaceStencil;
constexpr u32 kLeastSplitBytes = 256, kLeastTileBytes = 64;

struct EntryOfMode {
  u8 tileType, tileMode, tileIndex;
};

// Both type and mode have to match. Depth surfaces in other modes aren't listed, as PickDepthEntry
// chooses theirs by size or sample count.
constexpr EntryOfMode kThinEntries[] = {
    {kTileTypeDepthOrder, kTileModeMicro, 5},   {kTileTypeDepthOrder, kTileModeBlock, 6},
    {kTileTypeDisplay, kTileModeMicro, 9},      {kTileTypeDisplay, kTileModeMacro, 10},
    {kTileTypeDisplay, kTileModeBlock, 11},     {kTileTypeThin, kTileModeMicro, 13},
    {kTileTypeThin, kTileModeMacro, 14},        {kTileTypeThin, kTileModeRotated, 15},
    {kTileTypeThin, kTileModeBlock, 16},        {kTileTypeRotated, kTileModeMicro, 27},
    {kTileTypeRotated, kTileModeMacro, 28},     {kTileTypeRotated, kTileModeBlock, 29},
    {kTileTypeRotated, kTileModeBlockMacro, 30}};

// Thick surfaces may have entries for an order of their own, and others for the thin one.
struct ThickEntry {
  u8 tileMode, thickIndex, thinIndex;
};

// Where both numbers are equal, the mode has one entry for either order.
constexpr ThickEntry kThickEntries[] = {
    {kTileModeMicroThick, 19, 18},    {kTileModeMacroThick, 20, 24},
    {kTileModeRotatedThick, 21, 21},  {kTileModeMacroThick8, 25, 25},
    {kTileModeRotatedThick8, 26, 26}, {kTileModeBlockThick, 22, 22}};

// Without splits the sample count decides: 1 takes entry 0, 2 to 4 take entry 1 and 8 takes entry
// 2. With splits the entry follows the bytes of the whole tile, 64 to 512 for entries 0 to 3 and
// entry 4 for the rest. A 32-bit surface with one sample has 256 bytes and gets entry 2.
u32 PickDepthEntry(const SurfaceInfoInput& surface, u32 tileBytes, bool splitsTiles) {
  if (!splitsTiles) {
    if (surface.numSamples == 8) return 2;
    return surface.numSamples == 1 ? 0 : surface.numSamples <= 4 ? 1 : kNoTileIndex;
  }
  for (u32 i = 0; i < 4; ++i) {
    if (tileBytes == 64u << i) return i;
  }
  return 4;
}

u32 GetTileBytes(const SurfaceInfoInput& surface) {
  return GetTileModeProperties(surface.tileMode)
      .GetTileBytes(surface.bitsPerPixel, surface.numSamples);
}

}  // namespace

// --- Macro tiles of an entry

// The part of a micro tile that stays together: depth entries give it in bytes, others in samples.
u32 AddressingEngine10B::GetSplitBytes(const TileTableEntry& entry, u32 bitsPerElement) const {
  // A split of 2 samples is 512 bytes at 32 bits. At 8 bits it would be 128, which is raised to
  // 256. The row limit isn't applied here, so callers do that.
  const u32 split = entry.tileInfo.tileSplitBytes;
  if (entry.tileType == kTileTypeDepthOrder) return split;
  const u32 sampleBytes = GetTileModeProperties(entry.tileMode).GetTileBytes(bitsPerElement, 1);
  return std::max(kLeastSplitBytes, split * sampleBytes);
}

u32 AddressingEngine10B::GetMacroModeIndex(u32 tileIndex, u32 surfaceFlags, u32 bitsPerElement,
                                           u32 fragments, TileInfo* tiles, u32* tileMode,
                                           u32* tileType) const {
  // An unknown entry leaves all outputs untouched. Otherwise tiles is always written and must not
  // be null, while the mode and type are optional.
  if (tileIndex >= tileTableCount_) return kNoMacroMode;
  const TileTableEntry& entry = tileTable_[tileIndex];
  const TileModeProperties& mode = GetTileModeProperties(entry.tileMode);
  if (tileMode != nullptr) *tileMode = entry.tileMode;
  if (tileType != nullptr) *tileType = entry.tileType;
  if (!mode.isMacro) {
    *tiles = entry.tileInfo;
    return kNoMacroMode;
  }
  constexpr u32 kTileSizes = 8;  // 64 to 8192 bytes, once more for whole blocks
  const bool isMask = (surfaceFlags & kSurfaceSampleMask) != 0;
  const u32 splitBytes = std::min(rowBytes_, GetSplitBytes(entry, bitsPerElement));
  // A tile larger than its split counts as one split. The upper bound is kept from falling below
  // the lower one, which std::clamp requires. For a mask, the bits per element already include the
  // samples.
  const u32 tileBytes =
      std::clamp(mode.GetTileBytes(bitsPerElement, isMask ? 1 : std::max(fragments, 1u)),
                 kLeastTileBytes, std::max(splitBytes, kLeastTileBytes));
  // Turns a size into a row: with 32 bits, 4 samples and a split of 2 samples, 1024 bytes are cut
  // to 512, 512 / 64 is 8, its bit width 4, and the row 3. Sizes beyond the last row use that row.
  u32 index = std::min(u32(std::bit_width(tileBytes / kLeastTileBytes)), kTileSizes) - 1;
  if ((surfaceFlags & kSurfaceWholeBlocks64K) != 0 || mode.isFixed) index += kTileSizes;

  *tiles = macroModeTable_[index];
  // The row's own split only stands for its position, so the real one replaces it. The pipe
  // configuration has to come from the entry, as the rows have none.
  tiles->tileSplitBytes = splitBytes;
  tiles->pipeConfig = entry.tileInfo.pipeConfig;
  return index;
}

u32 AddressingEngine10B::SetupTileInfoByIndex(u32 bitsPerElement, u32 tileIndex, u32 macroModeIndex,
                                              TileInfo* tiles, u32* tileMode, u32* tileType) const {
  // No index is no error: the call succeeds and leaves the outputs as they are.
  if (!UsesTileIndex() || tileIndex == kNoTileIndex) return SurfAddrOk;
  if (tileIndex == kLinearTileIndex) {
    if (tiles == nullptr) return SurfAddrInvalidParams;
    *tiles = kLinearTiles;
    return SurfAddrOk;
  }
  const u32 result = AddressingEngine10::SetupTileInfoByIndex(
      bitsPerElement, tileIndex, macroModeIndex, tiles, tileMode, tileType);
  // The mode is read back through the pointer, so callers have to pass one for indexed surfaces.
  if (result != SurfAddrOk || !GetTileModeProperties(*tileMode).isMacro) return result;
  if (macroModeIndex >= kMaxMacroModes) return SurfAddrInvalidParams;

  const TileTableEntry& entry = tileTable_[tileIndex];
  *tiles = macroModeTable_[macroModeIndex];
  // A split in samples can't be turned into bytes without an element size. In that case the row's
  // split stays.
  if (bitsPerElement != 0 || entry.tileType == kTileTypeDepthOrder) {
    tiles->tileSplitBytes = GetSplitBytes(entry, bitsPerElement);
  }
  tiles->tileSplitBytes = std::min(rowBytes_, tiles->tileSplitBytes);
  tiles->pipeConfig = entry.tileInfo.pipeConfig;
  return SurfAddrOk;
}

// A macro entry that the surface has already stays for other splits too.
u32 AddressingEngine10B::LookupTileIndex(const TileInfo& tiles, u32 tileMode, u32 tileType,
                                         u32 current) const {
  if (GetTileModeProperties(tileMode).isMacro && current < tileTableCount_) {
    const TileTableEntry& entry = tileTable_[current];
    const bool fits = entry.tileMode == tileMode && entry.tileInfo.pipeConfig == tiles.pipeConfig;
    if (fits) return current;
  }
  return AddressingEngine10::LookupTileIndex(tiles, tileMode, tileType, current);
}

// Banks aren't compared, since they belong to the macro mode and not to the entry. The split
// counts for depth entries only, limited to a row as in GetMacroModeIndex, because the others hold
// samples where the argument has bytes.
bool AddressingEngine10B::IsSameTile(const TileTableEntry& entry, const TileInfo& tiles) const {
  return entry.tileInfo.pipeConfig == tiles.pipeConfig &&
         (entry.tileType != kTileTypeDepthOrder ||
          std::min(entry.tileInfo.tileSplitBytes, rowBytes_) == tiles.tileSplitBytes);
}

// Takes the banks from the given entry but the tile bytes from the surface's current mode, so an
// entry can be tried before the surface changes to it.
u32 AddressingEngine10B::GetMacroTileBytes(u32 tileIndex, const SurfaceInfoInput& surface) const {
  TileInfo tiles;
  GetMacroModeIndex(tileIndex, surface.surfaceFlags, surface.bitsPerPixel, surface.numSamples,
                    &tiles, nullptr, nullptr);
  return GetMacroBytes(tiles, GetPipeCount(tiles), GetTileBytes(surface));
}

// --- The entry of a surface

u32 AddressingEngine10B::ChooseTileType(const SurfaceInfoInput& surface) const {
  const TileModeProperties& mode = GetTileModeProperties(surface.tileMode);
  const auto has = [&](u32 flags) { return (surface.surfaceFlags & flags) != 0; };
  if (mode.isLinear) return surface.tileType;
  // Depth comes before the thickness test, so a depth surface gets its own order in any mode that
  // isn't linear.
  if (has(kDepthOrStencil)) return kTileTypeDepthOrder;
  if (mode.IsThick()) {
    // A thin order is kept only if the table allows it and the surface asks for it, and never in
    // fixed modes.
    const bool keepsThin = mayThickBeThin_ && surface.tileType == kTileTypeThin && !mode.isFixed;
    return isThickAlwaysThin_ || keepsThin ? kTileTypeThin : kTileTypeThick;
  }
  const bool isThin = surface.bitsPerPixel == 128 || has(kSurfaceSampleMask) ||
                      surface.tileMode == kTileModeRotated ||
                      surface.tileMode == kTileModeBlockRotated;
  return isThin ? u32(kTileTypeThin) : surface.tileType;
}

u32 AddressingEngine10B::ChooseTileIndex(const SurfaceInfoInput& surface, u32 tileType,
                                         bool splitsTiles) const {
  for (const ThickEntry& entry : kThickEntries) {
    if (entry.tileMode != surface.tileMode) continue;
    // Families without a thick type still use the first column, although their tile type is thin.
    return tileType == kTileTypeThick || isThickAlwaysThin_ ? entry.thickIndex : entry.thinIndex;
  }
  for (const EntryOfMode& entry : kThinEntries) {
    if (entry.tileType == tileType && entry.tileMode == surface.tileMode) return entry.tileIndex;
  }
  // Reached when no pair matched, which for depth surfaces means a macro mode. Other surfaces have
  // no entry then.
  if ((surface.surfaceFlags & kDepthOrStencil) == 0) return kNoTileIndex;
  return PickDepthEntry(surface, GetTileBytes(surface), splitsTiles);
}

void AddressingEngine10B::SetupTileSetting(const SurfaceInfoInput& surface,
                                           SurfaceInfoOutput& out) const {
  const auto has = [&](u32 flags) { return (surface.surfaceFlags & flags) != 0; };
  const TileModeProperties& mode = GetTileModeProperties(surface.tileMode);
  TileInfo& tiles = *out.tileInfo;
  // A tile info that differs from the default was set by the caller. It is kept, and only its pipe
  // count is checked.
  const bool isGiven = tiles != TileInfo{};
  // A depth tile that is larger than a memory row would be split, so it can't keep its tiles.
  const bool isLargeDepth = has(kDepthOrStencil) && GetTileBytes(surface) > rowBytes_;
  bool keepsTiles = isLaterFamily_ && has(kSurfaceKeepMacroTiles) && !isLargeDepth;

  out.tileType = ChooseTileType(surface);
  if (isGiven) {
    if (GetPipeCount(tiles) != pipes_) out.resultFlags |= kResultOtherPipes;
  } else {
    out.tileIndex = ChooseTileIndex(surface, out.tileType,
                                    keepsTiles || has(kSurfaceSplitTiles | kSurfaceWantEquation));
    // Some blocks have a second entry for fewer pipes, for when 64 KiB don't hold a macro tile.
    constexpr u32 kManyPipes = 8;
    const bool isBlock =
        surface.tileMode == kTileModeBlock || surface.tileMode == kTileModeBlockThick;
    // If no entry was found, adding 1 may wrap to 0, which the test below rejects.
    const u32 next = out.tileIndex + 1;
    if (pipes_ >= kManyPipes && isBlock && next != 0 && next < tileTableCount_ &&
        tileTable_[next].tileMode == surface.tileMode &&
        GetMacroTileBytes(out.tileIndex, surface) != kBlockBytes) {
      // The neighbour has the same mode but other pipes, so the surface is marked and gives up
      // kept tiles.
      out.tileIndex = next;
      out.resultFlags |= kResultOtherPipes;
      keepsTiles = false;
    }
  }

  if (mode.isLinear) {
    // Linear surfaces override whatever was chosen above, and also tiles that the caller gave.
    out.tileIndex = surface.tileMode == kTileModeLinear ? kLinearTileIndex : kLinearEntry;
    tiles = tileTable_[kLinearEntry].tileInfo;
  } else if (!isGiven && out.tileIndex != kNoTileIndex) {
    out.macroModeIndex =
        GetMacroModeIndex(out.tileIndex, surface.surfaceFlags, surface.bitsPerPixel,
                          surface.numSamples, &tiles, nullptr, &out.tileType);
  }
  out.resultFlags &= ~u32(kResultKeepsTiles);
  if (keepsTiles) {
    // The check reads the mode from an output, so a copy gets the surface's mode and the real
    // output stays unchanged.
    SurfaceInfoOutput chosen = out;
    chosen.tileMode = surface.tileMode;
    if (IsTileSplitCompatible(surface, chosen)) out.resultFlags |= kResultKeepsTiles;
  }
}

// Whether all samples of a tile fit a memory row
bool AddressingEngine10B::IsTileSplitCompatible(const SurfaceInfoInput& surface,
                                                const SurfaceInfoOutput& out) const {
  if (!GetTileModeProperties(out.tileMode).isMacro) return false;
  // Depth entries pass here whatever their size, as SetupTileSetting has already ruled out tiles
  // beyond a row.
  if (out.tileType == kTileTypeDepthOrder) return true;
  u32 index = out.tileIndex;
  // Without an index the entry is looked up from the tile info. If there is none either, nothing
  // speaks against the surface.
  if (index >= tileTableCount_) {
    if (out.tileInfo == nullptr || *out.tileInfo == TileInfo{}) return true;
    index = LookupTileIndex(*out.tileInfo, out.tileMode, out.tileType, kNoTileIndex);
  }
  if (index >= tileTableCount_) return false;
  const u32 sampleBytes = GetTileModeProperties(out.tileMode).GetTileBytes(surface.bitsPerPixel, 1);
  // The split before any limit: 8 samples at 64 bits make 8 * 512 = 4096 bytes, which doesn't fit
  // a row of 2048.
  const u32 splitBytes = tileTable_[index].tileInfo.tileSplitBytes * sampleBytes;
  return std::max(kLeastSplitBytes, splitBytes) <= rowBytes_;
}

}  // namespace roz
