/*
 * Chooses the tile table entry for a surface and translates between entry indices, tile info and
 * its coded form. SetupTileSetting settles the tile type first, because the choice of the entry
 * depends on it, and then takes tile info and type from the entry chosen. LookupTileIndex goes the
 * other way, from tile info to an index, and SetupTileInfoByIndex expands an index given by the
 * caller. The entry numbers are fixed here, so tileTable_ must be filled in the matching order
 * before use.
 */
#include <algorithm>

#include "addressing/bit_math.h"
#include "addressing/tiling/engine10_addressing.h"

namespace roz {
namespace {

constexpr u32 kDepthOrStencil = kSurfaceDepth | kSurfaceStencil;

// Entries of the tile table by the bytes of an element: 1, 2, 4, 8, 16
using EntriesBySize = std::array<u32, 5>;

constexpr u32 kNone = kNoTileIndex;
constexpr EntriesBySize kDisplayEntries = {10, 11, 12, 12, kNone};
constexpr EntriesBySize kThinEntries = {14, 15, 16, 17, 17}, kMaskEntries = {14, 15, 16, 17, kNone};
constexpr EntriesBySize kBlockEntries = {21, 22, 23, 24, 25},
                        kBlockThickEntries = {26, 27, 28, 29, 30};
constexpr EntriesBySize kBlockDepthEntries = {kNone, 3, 6, kNone, kNone};
constexpr EntriesBySize kBlockSampleEntries = {23, 24, 25, 30, kNone};
constexpr EntriesBySize kBlockDepthSampleEntries = {kNone, 5, 7, kNone, kNone};

// Takes exact sizes only: 32 bits give the third entry, while 24 or 96 bits give kNone.
u32 Pick(const EntriesBySize& entries, u32 bitsPerElement) {
  for (u32 i = 0; i < entries.size(); ++i) {
    if (bitsPerElement == 8u << i) return entries[i];
  }
  return kNone;
}

// Entry 1 serves both 2 and 4 samples. Other counts, zero included, have no entry.
u32 PickDepthEntry(u32 samples) {
  if (samples == 8) return 2;
  return samples == 2 || samples == 4 ? 1 : samples == 1 ? 0 : kNone;
}

// The sample count is tested before thickness, so a surface with several samples never takes a
// thick entry. Stencil without the depth flag is picked like colour.
u32 PickBlockEntry(const SurfaceInfoInput& surface) {
  const bool isDepth = (surface.surfaceFlags & kSurfaceDepth) != 0;
  const bool isThick = GetTileModeProperties(surface.tileMode).IsThick();
  if (surface.numSamples > 1) {
    return Pick(isDepth ? kBlockDepthSampleEntries : kBlockSampleEntries, surface.bitsPerPixel);
  }
  if (isDepth) return Pick(kBlockDepthEntries, surface.bitsPerPixel);
  return Pick(isThick ? kBlockThickEntries : kBlockEntries, surface.bitsPerPixel);
}

// The tests go from the strongest claim to the weakest: whole blocks override even depth, and
// depth or stencil overrides thickness and display.
u32 PickMacroEntry(const SurfaceInfoInput& surface, u32 tileType) {
  const auto has = [&](u32 flags) { return (surface.surfaceFlags & flags) != 0; };
  if (has(kSurfaceWholeBlocks64K)) return PickBlockEntry(surface);
  if (has(kDepthOrStencil)) {
    if (!has(kSurfaceSplitSamples)) return 3;
    // Stencil takes entry 0 at any sample count, even if the depth flag is set too.
    return has(kSurfaceStencil) ? 0 : PickDepthEntry(surface.numSamples);
  }
  const u32 thickness = GetTileModeProperties(surface.tileMode).thickness;
  if (thickness > 1) return thickness == 8 ? 19 : 20;
  if (tileType == kTileTypeDisplay) return Pick(kDisplayEntries, surface.bitsPerPixel);
  // A sample mask is looked up by the bits of all samples together: 8 bits with 4 samples count as
  // 32 and give entry 16.
  return has(kSurfaceSampleMask) ? Pick(kMaskEntries, surface.bitsPerPixel * surface.numSamples)
                                 : Pick(kThinEntries, surface.bitsPerPixel);
}

// Linear surfaces keep the type they came with. Otherwise depth order wins, and a display or other
// requested type survives only if nothing below forces thin.
u32 GetTileType(const SurfaceInfoInput& surface) {
  const auto has = [&](u32 flags) { return (surface.surfaceFlags & flags) != 0; };
  const TileModeProperties& mode = GetTileModeProperties(surface.tileMode);
  if (mode.isLinear) return surface.tileType;
  if (has(kDepthOrStencil)) return kTileTypeDepthOrder;
  const bool isThin = surface.bitsPerPixel == 128 || mode.IsThick() ||
                      has(kSurfaceSampleMask | kSurfaceWholeBlocks64K);
  return isThin ? u32(kTileTypeThin) : surface.tileType;
}

}  // namespace

// Linear modes are settled first, then macro tiled ones, so the fixed entries at the end are for
// the remaining modes. There too depth comes before display, and display before thickness.
u32 AddressingEngine10::ChooseTileIndex(const SurfaceInfoInput& surface, u32 tileType) const {
  const TileModeProperties& mode = GetTileModeProperties(surface.tileMode);
  if (mode.isLinear) return surface.tileMode == kTileModeLinear ? kLinearTileIndex : kLinearEntry;
  if (mode.isMacro) return PickMacroEntry(surface, tileType);
  if ((surface.surfaceFlags & kDepthOrStencil) != 0) return 4;
  if (tileType == kTileTypeDisplay) return 9;
  return mode.IsThick() ? 18 : 13;
}

void AddressingEngine10::SetupTileSetting(const SurfaceInfoInput& surface,
                                          SurfaceInfoOutput& out) const {
  TileInfo& tiles = *out.tileInfo;
  out.tileType = GetTileType(surface);
  out.tileIndex = kNoTileIndex;
  // Tile info that the caller has filled in is kept and the surface gets no index. The exception
  // is stencil with a split size of zero, which takes all of entry 0's tile info.
  if (tiles != TileInfo{}) {
    const bool isOpen = (surface.surfaceFlags & kSurfaceStencil) != 0 && tiles.tileSplitBytes == 0;
    if (isOpen) tiles = tileTable_[0].tileInfo;
    return;
  }
  out.tileIndex = ChooseTileIndex(surface, out.tileType);
  if (out.tileIndex != kNoTileIndex) {
    // kLinearTileIndex is a marker and not a place in the table, so its settings are read from
    // kLinearEntry while the marker stays in the output.
    const TileTableEntry& entry =
        tileTable_[out.tileIndex == kLinearTileIndex ? kLinearEntry : out.tileIndex];
    tiles = entry.tileInfo;
    // The entry has the last word on the type, so type and index agree.
    out.tileType = entry.tileType;
  }
  out.resultFlags &= ~u32(kResultWholeBlocks64K);
  if ((surface.surfaceFlags & kSurfaceWholeBlocks64K) != 0) {
    out.resultFlags |= kResultWholeBlocks64K;
  }
}

bool AddressingEngine10::IsSameTile(const TileTableEntry& entry, const TileInfo& tiles) const {
  return entry.tileInfo == tiles;
}

// The current index is tried first and kept if it fits, whatever its type, so a surface does not
// jump to an equal entry earlier in the table. Otherwise the first fitting entry wins, or
// kNoTileIndex if there is none.
u32 AddressingEngine10::LookupTileIndex(const TileInfo& tiles, u32 tileMode, u32 tileType,
                                        u32 current) const {
  if (tileMode == kTileModeLinear) return kLinearTileIndex;
  const bool isMacro = GetTileModeProperties(tileMode).isMacro;
  const auto fits = [&](const TileTableEntry& entry) {
    // Tile info counts for macro tiled modes only; other entries match by mode alone.
    return entry.tileMode == tileMode && (!isMacro || IsSameTile(entry, tiles));
  };
  if (current < tileTableCount_ && fits(tileTable_[current])) return current;
  for (u32 i = 0; i < tileTableCount_; ++i) {
    const bool isSameType =
        tileMode == kTileModeLinearAligned || tileTable_[i].tileType == tileType;
    if (isSameType && fits(tileTable_[i])) return i;
  }
  return kNoTileIndex;
}

// Without an index to expand this succeeds and leaves the outputs as they were, so the caller's
// own values stand.
u32 AddressingEngine10::SetupTileInfoByIndex(u32 bitsPerElement, u32 tileIndex, u32 macroModeIndex,
                                             TileInfo* tiles, u32* tileMode, u32* tileType) const {
  if (!UsesTileIndex() || tileIndex == kNoTileIndex) return SurfAddrOk;
  if (tileIndex == kLinearTileIndex) {
    *tileMode = kTileModeLinear;
    *tileType = kTileTypeDisplay;
    if (tiles != nullptr) *tiles = kLinearTiles;
    return SurfAddrOk;
  }
  if (tileIndex >= tileTableCount_) return SurfAddrInvalidParams;
  const TileTableEntry& entry = tileTable_[tileIndex];
  // Macro tiling cannot be addressed without tile info, so a caller that gives no place for it is
  // refused before any output is written.
  if (tiles == nullptr && GetTileModeProperties(entry.tileMode).isMacro) {
    return SurfAddrInvalidParams;
  }
  *tileMode = entry.tileMode;
  *tileType = entry.tileType;
  if (tiles != nullptr) *tiles = entry.tileInfo;
  return SurfAddrOk;
}

// Pipe configurations count from 1 in tile info and from 0 in codes, so code 0 becomes
// configuration 1 and back. The base conversion runs first, and its result is adjusted in place.
u32 AddressingEngine10::ConvertTileInfo(const ConvertTileInfoRequest& request,
                                        ConvertTileInfoAnswer& answer) const {
  const u32 result = TiledAddressing::ConvertTileInfo(request, answer);
  if (result != SurfAddrOk) return result;
  u32& pipeConfig = answer.tileInfo->pipeConfig;
  if (request.fromCodes != 0) {
    ++pipeConfig;
    return SurfAddrOk;
  }
  // Zero has no code, and taking 1 from it would wrap to the largest u32.
  if (pipeConfig == 0) return SurfAddrInvalidParams;
  --pipeConfig;
  return SurfAddrOk;
}

}  // namespace roz
