/*
 * Computes the padded size, alignments and final tile mode of a surface. ComputeSurfaceInfo passes
 * through ComputeLayout to a linear, micro or macro layout, and the macro layout can fall back to
 * the micro one. The output structure carries state between the steps: tile info comes first,
 * alignments are derived from it, and padding and sizes read those. Sample masks take the same
 * path as surfaces with a chosen element size, while metadata sizes are computed apart from it.
 */
#include "addressing/tiling/tiled_addressing.h"

#include "addressing/bit_math.h"
#include "addressing/element_format.h"
#include "addressing/tiling/tile_info.h"
#include "platform/rounding.h"

namespace roz {
namespace {

constexpr u32 kMicroTileSize = 8;     // elements, in both directions
constexpr u32 kClassOfMipChains = 5;  // one equation serves all levels of a surface
constexpr u32 kClassOfFourSampleMasks = 3;

// Needs pitch and height already padded. The product is formed in 64 bits, since 16384 by 16384
// elements of 128 bits with 8 samples come to 2^38 bits.
u64 GetSliceBytes(const SurfaceInfoInput& surface, const SurfaceInfoOutput& out) {
  return (u64(out.pitch) * out.height * surface.bitsPerPixel * surface.numSamples + 7) / 8;
}

u32 GetSecondImageRowAlign(const TileInfo& tiles) {
  // With an aspect of 4, bankHeight 1 and 8 banks, the first image is padded to a multiple of 32
  // rows. An alignment of 1 changes nothing.
  return tiles.macroAspect > 2 ? 4 * tiles.bankHeight * tiles.banks : 1;
}

SurfaceInfoInput WithMode(const SurfaceInfoInput& surface, u32 tileMode) {
  SurfaceInfoInput changed = surface;
  changed.tileMode = tileMode;
  return changed;
}

}  // namespace

// Bank codes 0 to 2 mean 4, 8 and 16 banks, rank codes 0 and 1 mean 1 and 2 ranks. Other codes
// leave the fields unchanged.
bool TiledAddressing::DecodeBanks(const SurfAddrCreateInput& in) {
  if (in.bankCode > 2 || in.rankCode > 1) return false;
  banks_ = 4u << in.bankCode;
  ranks_ = 1u << in.rankCode;
  bankCount_ = banks_ * ranks_;
  return true;
}

u32 TiledAddressing::ConvertTileInfo(const ConvertTileInfoRequest& request,
                                     ConvertTileInfoAnswer& answer) const {
  if (request.tileInfo == nullptr || answer.tileInfo == nullptr) return SurfAddrInvalidParams;
  // Copied first, so that request and answer may point to the same tile info.
  const TileInfo from = *request.tileInfo;
  const bool isKnown = request.fromCodes != 0 ? ConvertFromCodes(from, answer.tileInfo)
                                              : ConvertToCodes(from, answer.tileInfo);
  return isKnown ? SurfAddrOk : SurfAddrInvalidParams;
}

// --- Layout

u32 TiledAddressing::ComputeSurfaceInfo(const SurfaceInfoInput& in, SurfaceInfoOutput& out) const {
  if (in.numSamples < in.numFrags) return SurfAddrInvalidParams;
  TileInfo tiles;
  TileInfo* const wanted = out.tileInfo;
  // The layout steps write through out.tileInfo without checking it, so a local one is lent to
  // them when the caller wants none.
  if (wanted == nullptr) out.tileInfo = &tiles;
  const u32 result = ComputeLayout(in, out);
  // The local tile info ends with this call, so its address must not stay in the output.
  out.tileInfo = wanted;
  return result;
}

u32 TiledAddressing::ComputeLayout(const SurfaceInfoInput& in, SurfaceInfoOutput& out) const {
  SurfaceInfoInput surface = WithMode(in, DowngradeThickTileMode(in.tileMode, in.bitsPerPixel));
  // Where fragments are stored, they decide the size: 8 samples with 2 fragments take the space of
  // 2.
  if (StoresFragments()) {
    if (in.numFrags != 0) surface.numSamples = in.numFrags;
    out.numSamples = surface.numSamples;
  }
  *out.tileInfo = in.tileInfo != nullptr ? *in.tileInfo : TileInfo{};
  SetupTileSetting(surface, out);

  const TileModeProperties& mode = GetTileModeProperties(surface.tileMode);
  if (mode.isLinear) {
    ComputeLinearLayout(surface, out);
  } else if (mode.isMicro) {
    // A micro layout has no failing case; the macro path rejects modes or tile info it can't use.
    ComputeMicroLayout(surface, out);
  } else if (!IsMadeForTileInfo(surface.tileMode) || !ComputeMacroLayout(surface, out)) {
    return SurfAddrInvalidParams;
  }
  if ((surface.surfaceFlags & kSurfaceKeepTileIndex) != 0) return SurfAddrOk;

  // Uses the mode in the output and not the requested one, because a layout may have replaced it,
  // such as a small mip level that went from macro to micro.
  out.tileIndex = LookupTileIndex(*out.tileInfo, out.tileMode, out.tileType, out.tileIndex);
  if (GetTileModeProperties(out.tileMode).isMacro && out.macroModeIndex == kNoTileIndex) {
    out.macroModeIndex =
        GetMacroModeIndex(out.tileIndex, surface.surfaceFlags, surface.bitsPerPixel, in.numSamples,
                          out.tileInfo, nullptr, nullptr);
  }
  return SurfAddrOk;
}

void TiledAddressing::ComputeLinearLayout(const SurfaceInfoInput& surface,
                                          SurfaceInfoOutput& out) const {
  if (surface.tileMode == kTileModeLinear) {
    // This mode needs no more than element alignment: 4 bytes for 32 bits, and 1 for elements
    // smaller than a byte.
    out.baseAlign = std::max(surface.bitsPerPixel / 8, 1u);
    out.pitchAlign = 1;
  } else {
    out.baseAlign = interleaveBytes_;
    out.pitchAlign = GetLinearPitchAlign(surface);
  }
  out.pitchAlign = ApplyPitchFlags(surface.surfaceFlags, out.pitchAlign);
  out.heightAlign = out.depthAlign = 1;

  const bool isTriple = PadsTriplesAsPixels();
  PadDimensions(surface, isTriple ? AdjustTripleWidth(surface, surface.width) : surface.width, out);
  if (isTriple) out.pitch = AdjustTriplePitch(surface, out.pitch);
  // Comes after the padding, since it reads the padded pitch and height.
  u64 sliceBytes = ComputeLinearSliceBytes(surface, out);

  if (surface.pitchAlignOverride != 0) {
    out.pitchAlign = surface.pitchAlignOverride;
    // Raises the pitch that is already padded: 128 with an override of 256 becomes 256.
    out.pitch = RoundUp(out.pitch, out.pitchAlign);
  }
  if (surface.heightAlignOverride != 0) {
    out.heightAlign = surface.heightAlignOverride;
    out.height = RoundUp(out.height, out.heightAlign);
  }
  if (surface.pitchAlignOverride != 0 || surface.heightAlignOverride != 0) {
    // The size from above was based on pitch and height before the overrides.
    sliceBytes = (u64(out.pitch) * out.height * surface.bitsPerPixel + 7) / 8;
  }
  out.surfSize = sliceBytes * out.depth;
  out.tileMode = surface.tileMode;
}

void TiledAddressing::ComputeMicroLayout(const SurfaceInfoInput& in, SurfaceInfoOutput& out) const {
  constexpr u32 kPageBytes = 4096, kPageRowBytes = 512;
  // A thick mip level with fewer than 4 slices goes thin, which spares it the padding of its depth
  // to a whole thick tile. DegradeMacroTileMode counts on this when it returns kTileModeMicroThick
  // for a small level.
  const bool isThinner = in.mipLevel > 0 && in.tileMode == kTileModeMicroThick && in.numSlices < 4;
  const SurfaceInfoInput surface =
      isThinner ? WithMode(in, ReduceTileThickness(in.tileMode, in.numSlices)) : in;

  out.baseAlign = interleaveBytes_;
  out.pitchAlign = ApplyPitchFlags(surface.surfaceFlags, GetMicroPitchAlign(surface));
  out.heightAlign = kMicroTileSize;
  out.depthAlign = GetTileModeProperties(surface.tileMode).thickness;
  if ((surface.surfaceFlags & kSurfacePage4K) != 0 && surface.mipLevel == 0) {
    out.baseAlign = RoundUp(out.baseAlign, kPageBytes);
    // With 32 bits per element the pitch is aligned to 512 / 4 = 128. One row of micro tiles, 8
    // elements high, then takes 128 * 8 * 4 = 4096 bytes at one sample, a whole page.
    out.pitchAlign = RoundUp(out.pitchAlign, kPageRowBytes / DivideUp(surface.bitsPerPixel, 8));
  }
  PadDimensions(surface, surface.width, out);
  out.surfSize = ComputeMicroSliceBytes(surface, out) * out.depth;
  out.tileMode = surface.tileMode;
}

bool TiledAddressing::ComputeMacroLayout(const SurfaceInfoInput& in, SurfaceInfoOutput& out) const {
  // Has to come first: DegradeMacroTileMode compares the level with the macro tile size stored
  // here.
  if (!ComputeMacroAlignments(in, out)) return false;

  SurfaceInfoInput surface = in;
  if (in.mipLevel > 0) {
    surface.tileMode = DegradeMacroTileMode(in, out);
    const TileModeProperties& mode = GetTileModeProperties(surface.tileMode);
    if (!mode.isMacro) {
      // The micro layout overwrites the macro alignments in the output.
      ComputeMicroLayout(surface, out);
      return true;
    }
    if (mode.thickness != GetTileModeProperties(in.tileMode).thickness) {
      // Another thickness changes the bytes per tile, so everything starts over. The new mode is
      // thinner than the old one, which ends the recursion.
      return ComputeMacroLayout(surface, out);
    }
    if (surface.tileMode != in.tileMode && !ComputeMacroAlignments(surface, out)) return false;
  }

  // PadDimensions overwrites this height, and CheckMipTailTiling needs the unpadded one.
  const u32 pixelHeight = out.height;  // the query left it here
  PadDimensions(surface, surface.width, out);
  if ((surface.surfaceFlags & kSurfaceStackedPair) != 0 && out.secondImage != nullptr) {
    // The second image starts at the row after this height, and ComputeSecondImageSwizzle reads
    // its bank from there.
    out.height = RoundUp(out.height, GetSecondImageRowAlign(*out.tileInfo));
  }
  // Checked after the padding, because level widths are derived from the padded pitch.
  if (HasUnevenMipLevel(surface, out)) {
    ComputeMicroLayout(WithMode(surface, kTileModeMicro), out);
    return true;
  }
  if (HasFlag(kLibraryCheckMipTail) && surface.numSamples == 1) {
    CheckMipTailTiling(surface, pixelHeight, out);
  }
  // Elements count with their size rounded up to a power of two, so 96 bits take the space of 128.
  const u64 sliceBits =
      u64(NextPow2(surface.bitsPerPixel)) * out.height * out.pitch * surface.numSamples;
  out.surfSize = DivideUp(sliceBits, 8) * out.depth;
  out.tileMode = surface.tileMode;
  out.depthAlign = GetTileModeProperties(surface.tileMode).thickness;
  return true;
}

// A bank must hold a pipe's share, and a row of banks one for each pipe: bank height and aspect are
// raised until they do.
bool TiledAddressing::ComputeMacroAlignments(const SurfaceInfoInput& surface,
                                             SurfaceInfoOutput& out) const {
  // A reference into the output: raised values reach the caller and the steps that follow.
  TileInfo& tiles = *out.tileInfo;
  if (!IsValidTileInfo(tiles) || !IsTileInfoSupported(tiles)) return false;

  const u32 pipes = GetPipeCount(tiles);
  // Bytes beyond the split go to other slices, so a tile counts with no more than the split.
  const u32 tileBytes = std::min(GetTileModeProperties(surface.tileMode)
                                     .GetTileBytes(surface.bitsPerPixel, surface.numSamples),
                                 tiles.tileSplitBytes);
  // With an interleave of 256 bytes, bankInterleave_ 1, bankWidth 1 and tiles of 64 bytes, the
  // factor is 4 and a bankHeight of 1 becomes 4.
  tiles.bankHeight = RoundUp(tiles.bankHeight, GetInterleaveFactor(tiles.bankWidth * tileBytes));
  if (surface.numSamples == 1) {
    // In the same example with 2 pipes, 128 bytes give a factor of 2, and an aspect of 1 becomes
    // 2. Surfaces with several samples keep their aspect.
    tiles.macroAspect =
        RoundUp(tiles.macroAspect, GetInterleaveFactor(tiles.bankWidth * tileBytes * pipes));
  }
  // Runs before the macro tile is measured, as it receives the tile info by pointer. The
  // alignments are filled in even when the answer is false.
  const bool isUsable = CheckMacroAlignment(surface, tileBytes, &tiles);

  out.tileBlockWidth = GetMacroWidth(tiles, pipes);
  out.tileBlockHeight = out.heightAlign = GetMacroHeight(tiles);
  // Flags can make the pitch alignment larger than the macro tile; HasUnevenMipLevel compares the
  // two.
  out.pitchAlign = ApplyPitchFlags(surface.surfaceFlags, out.tileBlockWidth);
  out.baseAlign = GetMacroBytes(tiles, pipes, tileBytes);
  AdjustMacroAlignment(surface, out);
  return isUsable;
}

// Number of pieces of this size that fill the interleaved bytes: 4 for 64 of 256, and 1 once a
// piece is as large. The size must not be 0.
u32 TiledAddressing::GetInterleaveFactor(u32 bytes) const {
  return std::max(interleaveBytes_ * bankInterleave_ / bytes, 1u);
}

// The slice count matters for the two modes ending in Thick8: 5 slices step down to the Thick
// mode, 3 slices go straight to the thin one. Modes not listed come back unchanged.
u32 TiledAddressing::ReduceTileThickness(u32 tileMode, u32 slices) const {
  switch (tileMode) {
    case kTileModeMicroThick:
      return kTileModeMicro;
    case kTileModeMacroThick:
      return kTileModeMacro;
    case kTileModeRotatedThick:
      return kTileModeRotated;
    case kTileModeMacroThick8:
      return slices < 4 ? kTileModeMacro : kTileModeMacroThick;
    case kTileModeRotatedThick8:
      return slices < 4 ? kTileModeRotated : kTileModeRotatedThick;
    default:
      return tileMode;
  }
}

// Picks the mode for a mip level from its size and the macro tile that ComputeMacroAlignments left
// in the output. A level with fewer slices than the tile is thick gets a thinner mode first, and
// the size tests then apply to that mode.
u32 TiledAddressing::DegradeMacroTileMode(const SurfaceInfoInput& surface,
                                          const SurfaceInfoOutput& out) const {
  const u32 thickness = GetTileModeProperties(surface.tileMode).thickness;
  const u32 mode = surface.numSlices < thickness
                       ? ReduceTileThickness(surface.tileMode, surface.numSlices)
                       : surface.tileMode;
  const TileModeProperties& properties = GetTileModeProperties(mode);
  const bool isBelowTile =
      surface.width < out.tileBlockWidth || surface.height < out.tileBlockHeight;
  // Thick modes skip the byte test below; the level's width and height alone decide.
  if (properties.IsThick()) return isBelowTile ? kTileModeMicroThick : mode;

  const TileInfo& tiles = *out.tileInfo;
  const u32 tileBytes =
      std::min(properties.GetTileBytes(NextPow2(surface.bitsPerPixel), surface.numSamples),
               tiles.tileSplitBytes);
  const u32 rowBytes = tiles.bankWidth * GetPipeCount(tiles) * tiles.macroAspect * tileBytes;
  const u32 bankBytes = tiles.bankHeight * tiles.bankWidth * tileBytes;
  // Both a row of the macro tile and one bank's share must reach the interleave. With 2 pipes,
  // bankWidth 1, aspect 2, bankHeight 4 and tiles of 64 bytes, both come to 256, so an interleave
  // of 256 keeps the macro mode.
  const bool fillsPipes = std::min(rowBytes, bankBytes) >= interleaveBytes_ * bankInterleave_;
  return isBelowTile || !fillsPipes ? kTileModeMicro : mode;
}

// Levels that one equation serves must all be padded to whole macro tiles.
bool TiledAddressing::HasUnevenMipLevel(const SurfaceInfoInput& surface,
                                        const SurfaceInfoOutput& out) const {
  if ((surface.surfaceFlags & kSurfaceWantEquation) == 0 || chipClass_ != kClassOfMipChains ||
      surface.mipLevel != 0) {
    return false;
  }
  // Keeps the shifts below 32, the width of the values; larger shifts are undefined.
  constexpr u32 kMostLevels = 32;
  const bool isVolume = (surface.surfaceFlags & kSurfaceVolume) != 0;
  SurfaceInfoInput level = surface;
  for (u32 i = 1; i < std::min(surface.numMipLevels, kMostLevels); ++i) {
    // Starts from the padded pitch, while the height starts from the unpadded surface.
    level.width = std::max(out.pitch >> i, 1u);
    level.height = std::max(surface.height >> i, 1u);
    if (isVolume) level.numSlices = std::max(surface.numSlices >> i, 1u);
    level.tileMode = DegradeMacroTileMode(level, out);
    // Levels from here on are not macro-tiled, so no uneven one was found.
    if (!GetTileModeProperties(level.tileMode).isMacro) return false;
    // With a macro tile 64 wide and a pitchAlign of 128, a pitch of 128 gives level 1 a width of
    // 64. It rounds to 64 one way and 128 the other, so the surface is uneven and gets micro
    // tiles.
    if (RoundUp(level.width, out.tileBlockWidth) != RoundUp(level.width, out.pitchAlign)) {
      return true;
    }
  }
  return false;
}

// Tells the caller through a result flag whether the next mip level will be micro-tiled, by asking
// DegradeMacroTileMode about a surface of that level's size. The layout of this level is not
// changed.
void TiledAddressing::CheckMipTailTiling(const SurfaceInfoInput& surface, u32 pixelHeight,
                                         SurfaceInfoOutput& out) const {
  SurfaceInfoInput next = surface;
  next.width = GetNextLevelWidth(surface, out);
  // With no width for a next level, the flag keeps its earlier value.
  if (next.width == 0) return;
  next.height = pixelHeight / 2;
  // Compressed formats count rows in blocks of 4: a height of 100 halves to 50, gives 13 blocks
  // and is rounded up to 16.
  if (IsCompressedFormat(surface.format)) next.height = DivideUp(next.height, 4);
  next.height = NextPow2(next.height);
  if ((surface.surfaceFlags & kSurfaceVolume) != 0) {
    next.numSlices = std::max(surface.numSlices / 2, 1u);
  }
  // Cleared first, so that a flag set earlier doesn't survive.
  out.resultFlags &= ~u32(kResultNextLevelIsMicroTiled);
  if (GetTileModeProperties(DegradeMacroTileMode(next, out)).isMicro) {
    out.resultFlags |= kResultNextLevelIsMicroTiled;
  }
}

u32 TiledAddressing::GetLinearPitchAlign(const SurfaceInfoInput& surface) const {
  // A row has at least 64 elements and fills the interleave: with 512 bytes, elements of 32 bits
  // need 128.
  return std::max(64u, interleaveBytes_ / DivideUp(surface.bitsPerPixel, 8));
}

u64 TiledAddressing::ComputeLinearSliceBytes(const SurfaceInfoInput& surface,
                                             SurfaceInfoOutput& out) const {
  return GetSliceBytes(surface, out);
}

// A row of micro tiles fills a pipe's share. A stencil surface that shares the layout must too.
u32 TiledAddressing::GetMicroPitchAlign(const SurfaceInfoInput& surface) const {
  // The 8-bit stencil tile is the smaller one and so asks for the wider pitch: at an interleave of
  // 256 bytes, one sample and a thin mode, a 32-bit tile needs 8 elements, a 64-byte stencil tile
  // needs 32.
  const u32 tileBytes =
      GetTileModeProperties(surface.tileMode)
          .GetTileBytes(HasStencilBeside(surface) ? 8 : surface.bitsPerPixel, surface.numSamples);
  return std::max(interleaveBytes_ / tileBytes, 1u) * kMicroTileSize;
}

u64 TiledAddressing::ComputeMicroSliceBytes(const SurfaceInfoInput& surface,
                                            SurfaceInfoOutput& out) const {
  return GetSliceBytes(surface, out);
}

// --- Macro tile of a surface that is not laid out yet

bool TiledAddressing::ComputeMacroTileDims(const SurfaceInfoInput& in, MacroTileDims* dims) const {
  if (in.tileInfo == nullptr) return false;
  TileInfo tiles = *in.tileInfo;
  SurfaceInfoInput surface = in;
  surface.tileInfo = &tiles;
  if (in.numFrags != 0) surface.numSamples = in.numFrags;
  SurfaceInfoOutput out = {.tileInfo = &tiles};
  if (UsesTileIndex() && in.tileIndex != kNoTileIndex) {
    out.tileIndex = in.tileIndex;
    // Marks the macro mode as not known yet.
    out.macroModeIndex = kNoTileIndex;
  }
  SetupTileSetting(surface, out);
  if (!ComputeMacroAlignments(surface, out)) return false;
  *dims = {out.pitchAlign, out.heightAlign, out.baseAlign};
  return true;
}

// --- Sample masks

TiledAddressing::MaskFormat TiledAddressing::GetMaskFormat(const BriefSurfaceInput& in) const {
  // A resolved mask packs an element's bits into one sample, an unresolved one spreads them over
  // several. With 8 samples and 2 fragments that is 16 bits once or 2 bits in each of 8 samples.
  u32 samples = std::max(in.numSamples, 1u), fragments = in.numFrags != 0 ? in.numFrags : samples;
  if (chipClass_ == kClassOfFourSampleMasks) {
    // This class treats 2 samples as 4 and ignores a separate fragment count.
    if (samples == 2) samples = 4;
    fragments = samples;
  }
  // With one fragment, the mask takes at least 8 bits, even for 2 samples.
  const u32 least = samples == 16 ? 16 : 8;
  if (fragments == samples) {
    switch (samples) {
      case 2:
        return in.isResolved ? MaskFormat{8, 1} : MaskFormat{1, 8};
      case 4:
        return in.isResolved ? MaskFormat{8, 1} : MaskFormat{2, 4};
      case 8:
        return in.isResolved ? MaskFormat{32, 1} : MaskFormat{4, 8};
      default:
        // Zero bits mark a count that has no mask, such as a single sample, and make
        // ComputeSurfaceInfoBrief fail.
        return {0, in.isResolved ? 1 : samples};
    }
  }
  switch (fragments) {
    case 1:
      return in.isResolved ? MaskFormat{least, 1} : MaskFormat{1, least};
    case 2:
      return in.isResolved ? MaskFormat{2 * samples, 1} : MaskFormat{2, samples};
    case 4:
      return in.isResolved ? MaskFormat{4 * samples, 1} : MaskFormat{4, samples};
    default:
      return in.isResolved ? MaskFormat{64, 1} : MaskFormat{4, samples};
  }
}

u32 TiledAddressing::ComputeSurfaceInfoBrief(const BriefSurfaceInput& in,
                                             BriefSurfaceOutput& out) const {
  const MaskFormat format = GetMaskFormat(in);
  // Zero slices are refused up front, because the slice size below is divided by the depth.
  if (format.bitsPerElement == 0 || in.numSlices == 0) return SurfAddrInvalidParams;
  TileInfo tiles;
  // The mask is laid out like a thin surface, with the element size and sample count from
  // GetMaskFormat.
  const SurfaceInfoInput surface = {.tileMode = in.tileMode,
                                    .bitsPerPixel = format.bitsPerElement,
                                    .numSamples = format.numSamples,
                                    .width = in.width,
                                    .height = in.height,
                                    .numSlices = in.numSlices,
                                    .surfaceFlags = kSurfaceSampleMask,
                                    .tileInfo = in.tileInfo,
                                    .tileType = kTileTypeThin,
                                    .tileIndex = in.tileIndex};
  SurfaceInfoOutput info = {.numSamples = format.numSamples,
                            .tileInfo = out.tileInfo != nullptr ? out.tileInfo : &tiles,
                            .macroModeIndex = out.macroModeIndex};
  const u32 result = ComputeSurfaceInfo(surface, info);
  if (result != SurfAddrOk) return result;

  out.pitch = info.pitch;
  out.height = info.height;
  out.depth = info.depth;
  out.surfSize = info.surfSize;
  out.sliceSize = info.surfSize / info.depth;
  out.baseAlign = info.baseAlign;
  out.pitchAlign = info.pitchAlign;
  out.heightAlign = info.heightAlign;
  out.bitsPerElement = format.bitsPerElement;
  out.numSamples = format.numSamples;
  // Callers of this query see one value for a missing index, so kNoMacroMode is translated.
  out.macroModeIndex = info.macroModeIndex != kNoMacroMode ? info.macroModeIndex : kNoTileIndex;
  out.tileIndex = LookupTileIndex(*info.tileInfo, in.tileMode, kTileTypeThin, info.tileIndex);
  return SurfAddrOk;
}

// --- Metadata

u64 TiledAddressing::ComputeMetaBytes(u32 pitch, u32 height, u32 bitsPerTile, u32 slices,
                                      u64* sliceBytes) const {
  constexpr u32 kBytesPerPipe = 2048;
  // With 4 pipes this is 8192 bytes, the unit to which either the whole or a slice is rounded.
  const u64 alignment = u64(pipes_) * kBytesPerPipe;
  const auto align = [=](u64 bytes) { return RoundUp(bytes, alignment); };
  *sliceBytes = (u64(pitch) * height * bitsPerTile / 64 + 7) / 8;
  // A slice of 1024 by 512 elements at 4 bits per tile has 8192 tiles, or 4096 bytes. With 4
  // pipes, 3 slices take 12288 bytes rounded to 16384 here; with the flag each slice grows to 8192
  // and the total is 24576.
  if (!HasFlag(kLibraryAlignMetaSlices)) return align(*sliceBytes * slices);
  *sliceBytes = align(*sliceBytes);
  return *sliceBytes * slices;
}

u32 TiledAddressing::ComputeMetaBaseAlign(bool hasBanks, const TileInfo* tiles) const {
  const u32 bytes = pipes_ * interleaveBytes_;
  // With 4 pipes and an interleave of 256 the alignment is 1024 bytes, and 8 banks raise it to
  // 8192. Without tile info the banks are left out.
  return hasBanks && tiles != nullptr ? bytes * tiles->banks : bytes;
}

}  // namespace roz
