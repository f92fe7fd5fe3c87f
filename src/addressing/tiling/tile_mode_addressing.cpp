/*
 * Supplies steps that layouts share: padding pitch, height and depth to alignments already stored
 * in the output, and raising a pitch alignment as the surface flags ask. A layout has to set
 * pitchAlign and heightAlign before it calls PadDimensions.
 */
#include "addressing/tiling/tile_mode_addressing.h"

#include "addressing/bit_math.h"
#include "platform/rounding.h"

namespace roz {

u32 TileModeAddressing::GetMacroModeIndex(u32 tileIndex, u32 surfaceFlags, u32 bitsPerElement,
                                          u32 fragments, TileInfo*, u32* tileMode,
                                          u32* tileType) const {
  // tileMode and tileType stay unwritten here.
  return kNoMacroMode;
}

void TileModeAddressing::PadDimensions(const SurfaceInfoInput& surface, u32 width,
                                       SurfaceInfoOutput& out) const {
  const TileModeProperties& mode = GetTileModeProperties(surface.tileMode);
  const bool isExact = (surface.surfaceFlags & kSurfaceExactSlices) != 0;
  const bool isMipArray = surface.mipLevel > 0 && surface.numSlices > 1;
  const bool mayRound =
      !HasFlag(kLibraryExactSlices) || (surface.surfaceFlags & kSurfaceRoundSlices) != 0;

  out.pitch = RoundUp(width, out.pitchAlign);
  out.height = RoundUp(surface.height, out.heightAlign);
  out.depth = surface.numSlices;
  // Comes before the rounding to thickness: 9 slices in a mode of thickness 4 become 16 here,
  // where thickness alone would give 12.
  if (isExact && mayRound && (isMipArray || mode.IsThick())) out.depth = NextPow2(out.depth);
  if (mode.IsThick()) out.depth = RoundUp(out.depth, mode.thickness);
  PadExtraHook(surface, out);
}

u32 TileModeAddressing::ApplyPitchFlags(u32 surfaceFlags, u32 pitchAlign) const {
  constexpr u32 kStep = 32;
  if ((surfaceFlags & (kSurfacePitchAlign32 | kSurfaceMinimumPitchAlign)) == 0) return pitchAlign;
  const u32 aligned = RoundUp(pitchAlign, kStep);
  // An alignment of 8 becomes 32 first, then minPitchAlign_ if that is larger.
  return (surfaceFlags & kSurfaceMinimumPitchAlign) != 0 ? std::max(aligned, minPitchAlign_)
                                                         : aligned;
}

}  // namespace roz
