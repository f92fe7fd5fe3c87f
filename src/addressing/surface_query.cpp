/*
 * Computes size, pitch and padding of a surface from its format, extents and tile mode. A query is
 * validated first, then worked on in a local copy that changes from pixels to elements, is rounded
 * to powers of two where needed and gets its tile mode from a tile index, from a choice or from
 * adjustments. ComputeSurfaceInfo does the actual layout, and the steps behind it derive pixel
 * sizes, slice sizes and tile maxima from its result. The order matters, since each step reads
 * fields that earlier ones rewrote.
 */
#include <algorithm>

#include "addressing/bit_math.h"
#include "addressing/element_format.h"
#include "addressing/tiling/tile_mode_addressing.h"
#include "platform/rounding.h"

namespace roz {
namespace {

constexpr u32 kLastTileModeClass = 7, kMaxBitsPerElement = 128;
constexpr u32 kMaxExtent = 1u << 24;  // padded products of two still fit 64 bits

// Without a format the bits per pixel alone describe the element. A result of 0 bits makes IsValid
// reject the surface.
FormatInfo GetElementInfo(const SurfaceInfoInput& surface) {
  return surface.format != 0 ? GetFormatInfo(surface.format)
                             : FormatInfo{.bitsPerElement = surface.bitsPerPixel};
}

bool IsValid(const SurfaceInfoInput& surface) {
  if (surface.tileMode > kChooseTileMode || surface.bitsPerPixel > kMaxBitsPerElement) return false;
  if (surface.tileMode == kChooseTileMode && surface.mipLevel > 0) return false;
  if (GetTileModeProperties(surface.tileMode).IsThick() && surface.numSamples > 1) return false;
  if (std::max({surface.width, surface.height, surface.numSlices}) > kMaxExtent) return false;
  return surface.numSlices != 0 && GetElementInfo(surface).bitsPerElement != 0;
}

void ConvertToElements(const FormatInfo& format, u32 chipClass, SurfaceInfoInput* surface) {
  const ElementExtents elements =
      ConvertToElements(format, chipClass, {surface->basePitch, surface->width, surface->height});
  surface->bitsPerPixel = format.bitsPerElement;
  surface->basePitch = elements.basePitch;
  surface->width = elements.width;
  surface->height = elements.height;
  // Only a surface without a format has its extents raised to 1 here; with a format they stay as
  // converted.
  if (surface->format != 0) return;
  surface->width = std::max(surface->width, 1u);
  surface->height = std::max(surface->height, 1u);
}

// Mip levels above 0 are rounded even without the flag. Slices are rounded along with them unless
// kSurfaceExactSlices is set, but kSurfacePowerOfTwoSizes overrules that: with both flags, 5
// slices become 8.
void RoundToPow2(SurfaceInfoInput* surface) {
  const bool isWanted = (surface->surfaceFlags & kSurfacePowerOfTwoSizes) != 0;
  if (!isWanted && surface->mipLevel == 0) return;
  surface->width = NextPow2(surface->width);
  surface->height = NextPow2(surface->height);
  if (isWanted || (surface->surfaceFlags & kSurfaceExactSlices) == 0) {
    surface->numSlices = NextPow2(surface->numSlices);
  }
}

void FillPixelSizes(const SurfaceInfoInput& surface, const FormatInfo& format,
                    SurfaceInfoOutput* out) {
  // By now bitsPerPixel holds the element size, because ConvertToElements has replaced it.
  out->bitsPerElement = surface.bitsPerPixel;
  out->pixelPitch = out->pitch;
  out->pixelHeight = out->height;
  if (surface.format == 0) return;
  // Component elements are parts of a pixel, so there are fewer pixels than elements: with a
  // blockWidth of 3, a pitch of 96 elements is 32 pixels. Other kinds cover blockWidth pixels
  // each, so 64 elements of width 4 are 256 pixels.
  if (format.kind == ElementKind::Component) {
    out->pixelPitch /= format.blockWidth;
    out->pixelHeight /= format.blockHeight;
  } else {
    out->pixelPitch *= format.blockWidth;
    out->pixelHeight *= format.blockHeight;
  }
  out->pixelPitch = std::max(out->pixelPitch, 1u);
  out->pixelHeight = std::max(out->pixelHeight, 1u);
}

}  // namespace

// Fills in tile mode, type and setting of the tile index that the surface names.
u32 TileModeAddressing::ResolveTileIndex(SurfaceInfoInput* surface, SurfaceInfoOutput* out) const {
  if (!UsesTileIndex() || surface->tileIndex == kNoTileIndex) return SurfAddrOk;
  // A fragment count of 0 means as many fragments as samples.
  const u32 fragments = surface->numFrags != 0 ? surface->numFrags : surface->numSamples;
  u32 macroMode = kNoMacroMode;
  if (surface->tileIndex != kLinearTileIndex) {
    macroMode =
        GetMacroModeIndex(surface->tileIndex, surface->surfaceFlags, surface->bitsPerPixel,
                          fragments, surface->tileInfo, &surface->tileMode, &surface->tileType);
  }
  out->macroModeIndex = macroMode;
  // Without a macro mode, which includes the linear index, the setting comes from the tile index
  // alone.
  if (macroMode != kNoMacroMode) return SurfAddrOk;
  return SetupTileInfoByIndex(surface->bitsPerPixel, surface->tileIndex, kNoMacroMode,
                              surface->tileInfo, &surface->tileMode, &surface->tileType);
}

u32 TileModeAddressing::QuerySurface(const SurfaceInfoInput& in, SurfaceInfoOutput& out) const {
  if (!IsValid(in)) return SurfAddrInvalidParams;
  if (HasFlag(kLibraryCheckRecordSizes) && (in.size != sizeof(in) || out.size != sizeof(out))) {
    return SurfAddrSizeMismatch;
  }

  SurfaceInfoInput surface = in;
  // Unless the caller's record is asked for, the steps below work on this copy, so what they write
  // does not reach the caller. It has to live as long as `surface`, which points to it.
  TileInfo tiles;
  if (!HasFlag(kLibraryUseCallerTileInfo)) {
    if (in.tileInfo != nullptr) tiles = *in.tileInfo;
    surface.tileInfo = &tiles;
  }
  surface.numSamples = std::max(in.numSamples, 1u);
  // Has to happen while the extents still count pixels: a width of 5 becomes 8, which is two whole
  // blocks of 4.
  if (IsCompressedFormat(in.format) && in.mipLevel == 0) {
    surface.width = RoundUp(in.width, 4);
    surface.height = RoundUp(in.height, 4);
  }
  PreCheckSurface(&surface);

  if (HasFlag(kLibraryCheckMipTail)) out.height = in.height;
  out.resultFlags = 0;
  out.numSamples = surface.numSamples;
  out.bitsPerPixel = in.bitsPerPixel;

  const FormatInfo format = GetElementInfo(in);
  ConvertToElements(format, chipClass_, &surface);
  RoundToPow2(&surface);
  if (const u32 result = ResolveTileIndex(&surface, &out); result != SurfAddrOk) return result;

  // The caller's value of this flag is discarded; it follows kSurfaceDataMetadata alone.
  surface.surfaceFlags &= ~u32(kSurfaceDataMetadataFits);
  if ((surface.surfaceFlags & kSurfaceDataMetadata) != 0) {
    surface.surfaceFlags |= kSurfaceDataMetadataFits;
  }
  if (surface.tileMode == kChooseTileMode) {
    ChooseTileMode(&surface);
  } else {
    PreAdjustTileMode(&surface);
    OptimizeTileMode(&surface);
  }
  if (const u32 result = ComputeSurfaceInfo(surface, out); result != SurfAddrOk) return result;
  FillPixelSizes(surface, format, &out);

  // The second image gets the height, size and swizzle of a single one, so it must be filled in
  // before the doubling. Pitch stays the same, as the images are stacked.
  if ((surface.surfaceFlags & kSurfaceStackedPair) != 0 && out.secondImage != nullptr) {
    *out.secondImage = {out.height, u32(out.surfSize), ComputeSecondImageSwizzle(out)};
    out.height *= 2;
    out.pixelHeight *= 2;
    out.surfSize *= 2;
  }

  const u32 sliceCount = std::max(in.numSlices, 1u);
  const bool isLastSlice = in.sliceIndex == sliceCount - 1;
  if ((surface.surfaceFlags & kSurfaceVolume) != 0) {
    out.sliceSize = out.surfSize;
  } else {
    // Each slice gets an equal share of the padded surface, except that the last takes the padding
    // too. With 6 slices padded to 8, slices 0 to 4 have one share each and slice 5 has 8 - 6 + 1
    // = 3. For a stacked pair surfSize is already doubled, so a share covers both images.
    out.sliceSize = out.surfSize / out.depth;
    if (isLastSlice) {
      if (sliceCount > 1) out.sliceSize *= out.depth - sliceCount + 1;  // the padding behind it too
    } else if (HasFlag(kLibraryCheckMipTail)) {
      out.resultFlags &= ~u32(kResultNextLevelIsMicroTiled);
    }
  }
  // Highest indices of 8x8 tiles, not counts: a pitch of 256 and a height of 128 give 31, 15 and
  // 511.
  out.pitchTileMax = out.pitch / 8 - 1;
  out.heightTileMax = out.height / 8 - 1;
  out.sliceTileMax = out.pitch * out.height / 64 - 1;
  return SurfAddrOk;
}

u32 SurfAddrComputeSurfaceInfo(const SurfAddressing* addressing, const SurfaceInfoInput& in,
                               SurfaceInfoOutput& out) {
  if (addressing == nullptr) return SurfAddrInvalidParams;
  // Has to precede the cast, which treats the object as TileModeAddressing on the strength of its
  // chip class.
  if (addressing->GetReportedChipClass() > kLastTileModeClass) return SurfAddrNotSupported;
  return static_cast<const TileModeAddressing*>(addressing)->QuerySurface(in, out);
}

}  // namespace roz
