/*
 * Describes formats by the size and shape of their elements, and converts extents from pixels to
 * elements. GetFormatInfo finds a format's entry in a constant table, and ConvertToElements uses
 * that entry to multiply, to divide or to leave the extents alone. The two Adjust functions work
 * as a pair for linear three-component surfaces: the first pads a width in whole pixels, the
 * second turns the pitch back into components. Nothing here keeps state.
 */
#include "addressing/element_format.h"

#include "addressing/bit_math.h"
#include "addressing/tiling/tile_mode.h"
#include "platform/rounding.h"

namespace roz {
namespace {

struct FormatRange {
  u8 first, last;
  FormatInfo info;
};

// The ranges don't overlap, so the first match is the only one. Numbers in the gaps, such as 4 or
// 33, have no entry. Fields left out keep their defaults: {8} is a single pixel of 8 bits.
constexpr FormatRange kFormats[] = {{1, 3, {8}},
                                    {5, 12, {16}},
                                    {13, 27, {32}},
                                    {28, 32, {64}},
                                    {34, 35, {128}},
                                    {37, 38, {8, ElementKind::PixelGroup, 8, 1}},
                                    {39, 40, {16}},
                                    {41, 43, {32}},
                                    {44, 44, {8, ElementKind::Component, 3, 1}},
                                    {45, 46, {16, ElementKind::Component, 3, 1}},
                                    {47, 48, {32, ElementKind::Component, 3, 1}},
                                    {49, 49, {64, ElementKind::EvenBlock, 4, 4}},
                                    {50, 51, {128, ElementKind::EvenBlock, 4, 4}},
                                    {52, 52, {64, ElementKind::EvenBlock, 4, 4}},
                                    {53, 55, {128, ElementKind::EvenBlock, 4, 4}},
                                    {62, 62, {64}},
                                    {64, 64, {128, ElementKind::PixelGroup, 4, 4}},
                                    {65, 65, {128, ElementKind::PixelGroup, 5, 4}},
                                    {66, 66, {128, ElementKind::PixelGroup, 5, 5}},
                                    {67, 67, {128, ElementKind::PixelGroup, 6, 5}},
                                    {68, 68, {128, ElementKind::PixelGroup, 6, 6}},
                                    {69, 69, {128, ElementKind::PixelGroup, 8, 5}},
                                    {70, 70, {128, ElementKind::PixelGroup, 8, 6}},
                                    {71, 71, {128, ElementKind::PixelGroup, 8, 8}},
                                    {72, 72, {128, ElementKind::PixelGroup, 10, 5}},
                                    {73, 73, {128, ElementKind::PixelGroup, 10, 6}},
                                    {74, 74, {128, ElementKind::PixelGroup, 10, 8}},
                                    {75, 75, {128, ElementKind::PixelGroup, 10, 10}},
                                    {76, 76, {128, ElementKind::PixelGroup, 12, 10}},
                                    {77, 77, {128, ElementKind::PixelGroup, 12, 12}},
                                    {78, 78, {64, ElementKind::PixelGroup, 4, 4}},
                                    {79, 79, {128, ElementKind::PixelGroup, 4, 4}}};

constexpr u32 kClassWithoutCutBlocks = 3;

// Formats 44 to 48 are exactly the Component entries of the table above.
bool IsLinearTriple(const SurfaceInfoInput& surface) {
  return surface.format >= 44 && surface.format <= 48 &&
         surface.tileMode == kTileModeLinearAligned && surface.mipLevel == 0;
}

}  // namespace

FormatInfo GetFormatInfo(u32 format) {
  for (const FormatRange& range : kFormats) {
    if (format >= range.first && format <= range.last) return range.info;
  }
  // No match gives 0 bits per element, which callers can test for.
  return {};
}

ElementExtents ConvertToElements(const FormatInfo& format, u32 chipClass,
                                 const ElementExtents& pixels) {
  const u32 width = format.blockWidth, height = format.blockHeight;
  // Returned untouched, so an extent of 0 stays 0 here, unlike below.
  if (width == 1 && height == 1) return pixels;

  ElementExtents elements;
  if (format.kind == ElementKind::Component) {
    // A width of 100 pixels becomes 300 elements; the height stays, as blockHeight is 1 for these
    // formats.
    elements = {pixels.basePitch * width, pixels.width * width, pixels.height * height};
  } else if (format.kind == ElementKind::EvenBlock && chipClass == kClassWithoutCutBlocks) {
    // Rounds down, which drops a block that the edge cuts: 10 pixels in blocks of 4 give 2
    // elements, where the branch below gives 3.
    elements = {pixels.basePitch / width, pixels.width / width, pixels.height / height};
  } else {
    elements = {DivideUp(pixels.basePitch, width), DivideUp(pixels.width, width),
                DivideUp(pixels.height, height)};
  }
  // Small mip levels need this: 2 pixels in blocks of 4 round down to 0. basePitch isn't raised,
  // so 0 stays 0.
  elements.width = std::max(elements.width, 1u);
  elements.height = std::max(elements.height, 1u);
  return elements;
}

u32 AdjustTripleWidth(const SurfaceInfoInput& surface, u32 width) {
  // Takes components and returns pixels: 300 / 3 is 100, padded to 128. AdjustTriplePitch makes
  // 384 components of a pitch of 128.
  return IsLinearTriple(surface) ? NextPow2(width / 3) : width;
}

u32 AdjustTriplePitch(const SurfaceInfoInput& surface, u32 pitch) {
  return IsLinearTriple(surface) ? pitch * 3 : pitch;
}

}  // namespace roz
