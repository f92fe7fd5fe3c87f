#include "addressing/tiling/tile_mode.h"

#include <iterator>

#include "addressing/bit_math.h"
#include "addressing/element_format.h"
#include "addressing/tiling/tile_mode_addressing.h"
#include "platform/rounding.h"

namespace roz {
namespace {

constexpr TileModeProperties kProperties[] = {
    {.thickness = 1, .isLinear = true},
    {.thickness = 1, .isLinear = true},
    {.thickness = 1, .isMicro = true},
    {.thickness = 4, .isMicro = true},
    {.thickness = 1, .isMacro = true},
    {.thickness = 1, .isMacro = true},
    {.thickness = 1, .isMacro = true},
    {.thickness = 4, .isMacro = true},
    {.thickness = 1, .isMacro = true, .swapsBanks = true},
    {.thickness = 1, .isMacro = true, .swapsBanks = true},
    {.thickness = 1, .isMacro = true, .swapsBanks = true},
    {.thickness = 4, .isMacro = true, .swapsBanks = true},
    {.thickness = 1, .isMacro = true, .isRotated = true},
    {.thickness = 4, .isMacro = true, .isRotated = true},
    {.thickness = 1, .isMacro = true, .isRotated = true, .swapsBanks = true},
    {.thickness = 4, .isMacro = true, .isRotated = true, .swapsBanks = true},
    {.thickness = 8, .isMacro = true},
    {.thickness = 8, .isMacro = true, .isRotated = true},
    {.thickness = 1},
    {.thickness = 1, .isMacro = true, .isFixed = true, .swizzlesWithinMacroTile = true},
    {.thickness = 1, .isMacro = true, .isFixed = true},
    {.thickness = 1, .isMacro = true, .isRotated = true, .isFixed = true},
    {.thickness = 4, .isMacro = true, .isFixed = true, .swizzlesWithinMacroTile = true},
    {.thickness = 4, .isMacro = true, .isFixed = true},
    {.thickness = 4, .isMacro = true, .isRotated = true, .isFixed = true},
    {}};
static_assert(std::size(kProperties) == kChooseTileMode + 1);

// From here on a larger base alignment costs no more than whole blocks.
constexpr u32 kBlockAlignment = 0x10000;

u64 GetPaddedArea(const SurfaceInfoInput& surface, u32 tileWidth, u32 tileHeight) {
  return u64(RoundUp(surface.width, tileWidth)) * RoundUp(surface.height, tileHeight);
}

}  // namespace

const TileModeProperties& GetTileModeProperties(u32 tileMode) {
  return kProperties[std::min(tileMode, kChooseTileMode)];
}

bool IsMacroTileWasteful(u32 width, u32 height, u32 macroWidth, u32 macroHeight) {
  if (width < macroWidth || height < macroHeight) return true;
  const u64 padded = u64(RoundUp(width, macroWidth)) * RoundUp(height, macroHeight);
  return 2 * padded > 3 * u64(width) * height;
}

u32 TileModeAddressing::DowngradeThickTileMode(u32 tileMode, u32 bitsPerElement) const {
  const u32 thickness = GetTileModeProperties(tileMode).thickness;
  const u32 tileBytes = bitsPerElement * thickness * 8;
  if (thickness <= 1 || HasFlag(kLibraryKeepThickModes) || tileBytes <= rowBytes_) return tileMode;

  const bool fitsHalf = tileBytes / 2 <= rowBytes_;
  switch (tileMode) {
    case kTileModeMacroThick:
      return kTileModeMacro;
    case kTileModeRotatedThick:
      return kTileModeRotated;
    case kTileModeMacroThick8:
      return fitsHalf ? kTileModeMacroThick : kTileModeMacro;
    case kTileModeRotatedThick8:
      return fitsHalf ? kTileModeRotatedThick : kTileModeRotated;
    case kTileModeBlockThick:
      return kTileModeBlock;
    case kTileModeBlockMacroThick:
      return kTileModeBlockMacro;
    case kTileModeBlockRotatedThick:
      return kTileModeBlockRotated;
    default:
      return tileMode;
  }
}

void TileModeAddressing::OptimizeTileMode(SurfaceInfoInput* surface) const {
  surface->tileMode = FindCheaperTileMode(surface);
  PostAdjustTileMode(surface);
}

u32 TileModeAddressing::FindCheaperTileMode(SurfaceInfoInput* surface) const {
  const auto has = [flags = surface->surfaceFlags](u32 flag) { return (flags & flag) != 0; };
  const u32 original = surface->tileMode;
  const bool isWanted =
      has(kSurfaceShrinkTileMode | kSurfaceAvoidPadding) || surface->maxBaseAlign != 0;
  if (!isWanted || surface->mipLevel != 0 || has(kSurfaceWholeBlocks64K) ||
      GetTileModeProperties(original).isFixed) {
    return original;
  }

  MacroTileDims macro;
  if (GetTileModeProperties(original).isMacro && !ComputeMacroTileDims(*surface, &macro)) {
    return original;
  }
  const bool hasOneSample = surface->numSamples <= 1;
  u32 mode = original;
  bool isThick = GetTileModeProperties(mode).IsThick();
  const auto isMacro = [&] { return GetTileModeProperties(mode).isMacro; };
  const auto getMicroMode = [&] { return isThick ? kTileModeMicroThick : kTileModeMicro; };

  if (has(kSurfaceShrinkTileMode) && !has(kSurfaceMinimumPitchAlign) && hasOneSample) {
    const bool isSingleRow = surface->height == 1 && !GetTileModeProperties(mode).isLinear &&
                             !IsCompressedFormat(surface->format) &&
                             !has(kSurfaceDepth | kSurfaceStencil | kSurfaceKeepSingleRow) &&
                             !HasFlag(kLibraryKeepSingleRows);
    const auto isWasteful = [&] {
      return IsMacroTileWasteful(surface->width, surface->height, macro.width, macro.height);
    };
    if (isSingleRow) {
      mode = kTileModeLinearAligned;
    } else if (isMacro() && !has(kSurfaceKeepMacroTiles)) {
      const u32 thinner = DowngradeThickTileMode(mode, surface->bitsPerPixel);
      if (isWasteful()) {
        mode = getMicroMode();
      } else if (thinner != mode) {
        SurfaceInfoInput changed = *surface;
        changed.tileMode = mode = thinner;
        if (!ComputeMacroTileDims(changed, &macro)) return thinner;
        isThick = GetTileModeProperties(thinner).IsThick();
        if (isWasteful()) mode = kTileModeMicroThick;
      }
    }
  }

  if (has(kSurfaceAvoidPadding) && hasOneSample && isMacro() &&
      GetPaddedArea(*surface, macro.width, macro.height) > GetPaddedArea(*surface, 8, 8)) {
    mode = getMicroMode();
  }

  if (surface->maxBaseAlign == 0 || !isMacro() || macro.bytes <= surface->maxBaseAlign) return mode;
  if (hasOneSample && surface->maxBaseAlign < kBlockAlignment) return getMicroMode();
  if (hasOneSample && has(kSurfaceMatchDepthTiling)) return kTileModeMicro;
  ReduceForBaseAlign(surface);
  return surface->tileMode;
}

}  // namespace roz
