#include "addressing/tiling/older/engine6_addressing.h"

#include "addressing/bit_math.h"
#include "addressing/element_format.h"
#include "addressing/tiling/bank_table.h"

namespace roz {
namespace {

constexpr u32 kPaddedClass = 1;  // chips that want an even number of macro tiles

// How much taller and narrower macro tiles are than the usual ones
u32 GetMacroAspect(u32 tileMode) {
  switch (tileMode) {
    case kTileModeMacroAspect2:
    case kTileModeSwappedAspect2:
      return 2;
    case kTileModeMacroAspect4:
    case kTileModeSwappedAspect4:
      return 4;
    default:
      return 1;
  }
}

u32 StripBankSwap(u32 tileMode) {
  switch (tileMode) {
    case kTileModeSwapped:
    case kTileModeSwappedAspect2:
    case kTileModeSwappedAspect4:
    case kTileModeSwappedThick:
      return tileMode - kTileModeSwapped + kTileModeMacro;
    case kTileModeRotatedSwapped:
    case kTileModeRotatedSwappedThick:
      return tileMode - kTileModeRotatedSwapped + kTileModeRotated;
    default:
      return tileMode;
  }
}

u64 GetBytes(const SurfaceInfoInput& surface, const SurfaceInfoOutput& out) {
  return (u64(out.pitch) * out.height * out.depth * surface.bitsPerPixel * surface.numSamples + 7) /
         8;
}

}  // namespace

u32 AddressingEngine6::GetChipClass(u32 family, u32 revision) {
  switch (family) {
    case 70:
    case 71:
    case 72:
    case 75:
      libFlags_ |= kLibraryExactSlices;
      return 1;
    case 81:
    case 82:
    case 85:
      return 2;
    default:
      return 0;
  }
}

bool AddressingEngine6::InitFromConfig(const SurfAddrCreateInput& in) {
  const u32 pipes = GetField(in.addrConfig, 1, 3), banks = GetField(in.addrConfig, 4, 2);
  const u32 interleave = GetField(in.addrConfig, 6, 2), row = GetField(in.addrConfig, 8, 3);
  const u32 bankSwap = GetField(in.addrConfig, 11, 3);
  if (pipes > 3 || banks > 1 || interleave > 1 || bankSwap > 3) return false;
  pipes_ = 1u << pipes;
  banks_ = 4u << banks;
  interleaveBytes_ = 256u << interleave;
  rowBytes_ = 1024u << (row & 3);
  bankSwapBytes_ = 128u << bankSwap;
  splitBytes_ = 1024u << GetField(in.addrConfig, 14, 2);
  libFlags_ |= kLibraryUseCallerTileInfo;
  if (row >= 4) libFlags_ |= kLibraryExtraBankBit;
  return true;
}

u64 AddressingEngine6::ComputeMaxAlignment() const { return u64(pipes_) * banks_ * 8192; }

u32 AddressingEngine6::ComputeSurfaceInfo(const SurfaceInfoInput& in,
                                          SurfaceInfoOutput& out) const {
  out.tileIndex = kNoTileIndex;
  const bool isMask = (in.surfaceFlags & kSurfaceSampleMask) != 0;
  SurfaceInfoInput surface = in;
  surface.tileMode = isMask ? StripBankSwap(in.tileMode) : ChooseEngine6TileMode(in);
  const TileModeProperties& mode = GetTileModeProperties(surface.tileMode);
  if (mode.isLinear) {
    ComputeLinearSurfaceInfo(surface, out);
  } else if (mode.isMicro) {
    ComputeMicroTiledSurfaceInfo(surface, out);
  } else if (surface.tileMode <= kTileModeRotatedSwappedThick) {
    ComputeMacroTiledSurfaceInfo(surface, in.tileMode, out);
  } else {
    return SurfAddrInvalidParams;
  }
  return SurfAddrOk;
}

// --- Choice of the tile mode

u32 AddressingEngine6::ChooseEngine6TileMode(const SurfaceInfoInput& surface) const {
  const u32 mode = ReplaceTileMode(surface.tileMode, surface);
  return surface.mipLevel == 0 ? mode : ReplaceTileMode(FitTileMode(mode, surface), surface);
}

// Modes that the samples, the split of a tile or the pipes rule out
u32 AddressingEngine6::ReplaceTileMode(u32 tileMode, const SurfaceInfoInput& surface) const {
  const u32 samples = surface.numSamples;
  const bool isDepth = (surface.surfaceFlags & kSurfaceDepth) != 0;
  const u32 samplesPerSplit = splitBytes_ / (surface.bitsPerPixel * 8);
  const u32 slices = GetTileModeProperties(tileMode).IsThick() ? 4 : samples;
  const bool isSplit = samplesPerSplit != 0 && slices / samplesPerSplit > 1;
  const bool isThin = samples > 1 || isSplit || isDepth;
  switch (tileMode) {
    case kTileModeMicro:
      if (samples > 1) tileMode = kTileModeMacro;
      break;
    case kTileModeMicroThick:
      if (samples > 1 || isDepth) tileMode = kTileModeMicro;
      if (samples == 2 || samples == 4) tileMode = kTileModeMacroThick;
      break;
    case kTileModeMacroAspect2:
    case kTileModeSwappedAspect2:
      if (2 * interleaveBytes_ > splitBytes_) --tileMode;
      break;
    case kTileModeMacroAspect4:
    case kTileModeSwappedAspect4:
      if (4 * interleaveBytes_ > splitBytes_) --tileMode;
      break;
    case kTileModeMacroThick:
      if (isThin) tileMode = kTileModeMacro;
      break;
    case kTileModeSwappedThick:
      if (isThin) tileMode = kTileModeSwapped;
      break;
    case kTileModeRotatedThick:
      if (isThin) tileMode = kTileModeRotated;
      break;
    case kTileModeRotatedSwappedThick:
      if (isThin) tileMode = kTileModeRotatedSwapped;
      break;
    default:
      break;
  }
  // A rotation by whole rounds of the pipes changes nothing.
  const u32 rotation = pipes_ < 4 ? 1 : pipes_ / 2 - 1;
  if (rotation % pipes_ != 0) return tileMode;
  switch (tileMode) {
    case kTileModeRotated:
      return kTileModeMacro;
    case kTileModeRotatedThick:
      return kTileModeMacroThick;
    case kTileModeRotatedSwapped:
      return kTileModeSwapped;
    case kTileModeRotatedSwappedThick:
      return kTileModeSwappedThick;
    default:
      return tileMode;
  }
}

// Levels below a macro tile are micro-tiled, those of few slices thin.
u32 AddressingEngine6::FitTileMode(u32 tileMode, const SurfaceInfoInput& surface) const {
  const u32 mode = StripBankSwap(tileMode), slices = NextPow2(surface.numSlices);
  const u32 tileBytes =
      GetTileModeProperties(mode).GetTileBytes(surface.bitsPerPixel, surface.numSamples);
  const u32 factor = tileBytes < interleaveBytes_ ? interleaveBytes_ / tileBytes : 1;
  const u32 aspect = GetMacroAspect(mode);
  const bool isBelowTile = NextPow2(surface.width) < 8 * banks_ * factor / aspect ||
                           NextPow2(surface.height) < 8 * pipes_ * aspect;
  const bool isThin = slices < 4;
  switch (mode) {
    case kTileModeMicroThick:
      return isThin ? kTileModeMicro : mode;
    case kTileModeMacro:
    case kTileModeRotated:
    case kTileModeMacroAspect2:
    case kTileModeMacroAspect4:
      return isBelowTile ? kTileModeMicro : mode;
    case kTileModeMacroThick:
      if (isBelowTile) return isThin ? kTileModeMicro : kTileModeMicroThick;
      return isThin ? kTileModeMacro : mode;
    case kTileModeRotatedThick:
      if (isBelowTile) return isThin ? kTileModeMicro : kTileModeMicroThick;
      return isThin ? kTileModeRotated : mode;
    default:
      return mode;
  }
}

// --- Layouts

void AddressingEngine6::ComputeLinearSurfaceInfo(const SurfaceInfoInput& surface,
                                                 SurfaceInfoOutput& out) const {
  if (surface.tileMode == kTileModeLinear) {
    out.baseAlign = std::max(surface.bitsPerPixel / 8, 1u);
    out.pitchAlign = 1;
  } else {
    out.baseAlign = interleaveBytes_;
    out.pitchAlign = std::max(interleaveBytes_ * 8 / surface.bitsPerPixel, 64u);
  }
  out.pitchAlign = ApplyPitchFlags(surface.surfaceFlags, out.pitchAlign);
  out.heightAlign = out.depthAlign = 1;
  PadDimensions(surface, AdjustTripleWidth(surface, surface.width), out);
  out.pitch = AdjustTriplePitch(surface, out.pitch);
  out.surfSize = GetBytes(surface, out) * surface.numSamples;
  out.tileMode = surface.tileMode;
}

void AddressingEngine6::ComputeMicroTiledSurfaceInfo(SurfaceInfoInput surface,
                                                     SurfaceInfoOutput& out) const {
  if (surface.mipLevel > 0 && surface.tileMode == kTileModeMicroThick && surface.numSlices < 4) {
    surface.tileMode = kTileModeMicro;
  }
  const u32 thickness = GetTileModeProperties(surface.tileMode).thickness;
  const u32 pitchAlign =
      std::max(interleaveBytes_ / surface.bitsPerPixel / surface.numSamples / thickness, 8u);
  out.baseAlign = interleaveBytes_;
  out.pitchAlign = ApplyPitchFlags(surface.surfaceFlags, pitchAlign);
  out.heightAlign = 8;
  out.depthAlign = thickness;
  PadDimensions(surface, surface.width, out);
  out.surfSize = GetBytes(surface, out);
  out.tileMode = surface.tileMode;
}

void AddressingEngine6::ComputeMacroTiledSurfaceInfo(SurfaceInfoInput surface, u32 wantedMode,
                                                     SurfaceInfoOutput& out) const {
  const u32 samples = surface.numSamples;
  if (surface.mipLevel > 0) {
    if (surface.tileMode == kTileModeMacroThick && surface.numSlices < 4) {
      surface.tileMode = kTileModeMacro;
    }
    const TileModeProperties& wanted = GetTileModeProperties(wantedMode);
    if (wanted.IsThick() && wanted.isMacro && !GetTileModeProperties(surface.tileMode).IsThick()) {
      SurfaceInfoInput thick = surface;
      thick.tileMode = wantedMode;
      const MacroTileInfo tile = ComputeMacroTileInfo(thick);
      const u32 factor = std::max(interleaveBytes_ / 8 / surface.bitsPerPixel, 1u);
      if (surface.width < factor * tile.pitchAlign || surface.height < tile.heightAlign) {
        surface.tileMode = kTileModeMicro;
        ComputeMicroTiledSurfaceInfo(surface, out);
        return;
      }
    }
  }
  const TileModeProperties& mode = GetTileModeProperties(surface.tileMode);
  const MacroTileInfo tile = ComputeMacroTileInfo(surface);
  out.baseAlign = tile.baseAlign;
  out.pitchAlign = std::max(tile.pitchAlign, ComputeBankSwapWidth(surface));
  out.heightAlign = tile.heightAlign;
  out.depthAlign = mode.thickness;

  u32 width = surface.width;
  const bool fillsShare = interleaveBytes_ / 8 / surface.bitsPerPixel / mode.thickness <= 1;
  if (chipClass_ == kPaddedClass && (surface.surfaceFlags & kSurfaceDepth) == 0 &&
      surface.mipLevel == 0 && !mode.IsThick() && fillsShare && samples == 1) {
    const auto isOdd = [](u32 size, u32 tileSize) { return (size - 1) / tileSize % 2 == 0; };
    const bool isWide = width > tile.width;
    const bool isTall = surface.height > tile.height && isOdd(surface.height, tile.height);
    if (isOdd(width, tile.width) && (isWide || isTall)) width += tile.width;
  }
  PadDimensions(surface, width, out);
  out.surfSize = GetBytes(surface, out);
  out.tileMode = surface.tileMode;
}

AddressingEngine6::MacroTileInfo AddressingEngine6::ComputeMacroTileInfo(
    const SurfaceInfoInput& surface) const {
  const TileModeProperties& mode = GetTileModeProperties(surface.tileMode);
  const u32 aspect = GetMacroAspect(surface.tileMode), samples = surface.numSamples;
  const u32 bits = surface.bitsPerPixel == 3 ? 1 : surface.bitsPerPixel;  // of a sample mask

  MacroTileInfo tile = {.width = banks_ * 8 / aspect, .height = aspect * pipes_ * 8};
  tile.heightAlign = tile.height;
  const u32 tilesPerShare = interleaveBytes_ / bits / (8 * mode.thickness) / samples;
  tile.pitchAlign = ApplyPitchFlags(surface.surfaceFlags, tile.width * std::max(tilesPerShare, 1u));

  const bool isPadded = chipClass_ == kPaddedClass;
  const u32 rowBytes = bits * tile.height * tile.width / 8;
  const u32 alignedBytes = bits * tile.pitchAlign * tile.heightAlign / 8;
  tile.baseAlign = mode.IsThick()
                       ? std::max(alignedBytes * 4, interleaveBytes_)
                       : std::max(alignedBytes * samples,
                                  rowBytes * samples * (isPadded && samples == 1 ? 2 : 1));
  tile.baseAlign /= std::max(mode.GetTileBytes(bits, samples) / splitBytes_, 1u);
  if (isPadded && tile.baseAlign / rowBytes % 2 != 0) tile.baseAlign += rowBytes;
  return tile;
}

u32 AddressingEngine6::ComputeBankSwapWidth(const SurfaceInfoInput& surface) const {
  const TileModeProperties& mode = GetTileModeProperties(surface.tileMode);
  if (!mode.swapsBanks) return 0;
  const u32 bits = surface.bitsPerPixel, samples = surface.numSamples;
  const u32 samplesPerSplit = splitBytes_ / (bits * 8);
  const u32 splits = samplesPerSplit != 0 ? std::max(samples / samplesPerSplit, 1u) : 1;
  const u32 slices = mode.IsThick() ? 4 : samples;

  const u32 most = std::max(bankSwapBytes_ / 2 / bits, 1u) * banks_ * 8;
  u32 width = rowBytes_ * pipes_ * banks_ /
              (GetMacroAspect(surface.tileMode) * slices * pipes_ * bits / splits);
  if (width >= most) {
    width = std::max(most, interleaveBytes_ * banks_ * 8 / (slices * bits * 8 / splits));
  }
  while (width >= 2 * std::max(surface.width, 1u)) width /= 2;
  return width;
}

bool AddressingEngine6::ComputeMacroTileDims(const SurfaceInfoInput& surface,
                                             MacroTileDims* dims) const {
  const MacroTileInfo tile = ComputeMacroTileInfo(surface);
  *dims = {tile.pitchAlign, tile.heightAlign, tile.baseAlign};
  return true;
}

u32 AddressingEngine6::ComputeSurfaceInfoBrief(const BriefSurfaceInput& in,
                                               BriefSurfaceOutput& out) const {
  const u32 samplesLog2 = Log2Small(in.numSamples);  // the bits that name a sample
  if (samplesLog2 == 0 || samplesLog2 > 3 || in.numSlices == 0) return SurfAddrInvalidParams;
  const SurfaceInfoInput surface = {.tileMode = in.tileMode,
                                    .bitsPerPixel = samplesLog2,
                                    .numSamples = in.numSamples,
                                    .width = in.width,
                                    .height = in.height,
                                    .numSlices = in.numSlices,
                                    .surfaceFlags = kSurfaceDepth | kSurfaceSampleMask};
  SurfaceInfoOutput info;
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
  out.bitsPerElement = samplesLog2;
  return SurfAddrOk;
}

}  // namespace roz
