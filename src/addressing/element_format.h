#pragma once

#include "addressing/surface_addressing.h"

namespace roz {

// What an element, the unit of all layouts, is to the pixels of a format.
enum class ElementKind : u8 {
  Pixel,       // one pixel
  Component,   // one of three components of a pixel
  PixelGroup,  // a row of one-bit pixels, or a compressed block
  EvenBlock    // a compressed block; some chips ignore blocks that the edge cuts
};

struct FormatInfo {
  u32 bitsPerElement = 0;  // 0: no such format
  ElementKind kind = ElementKind::Pixel;
  u32 blockWidth = 1, blockHeight = 1;  // pixels of an element; of a Component: elements of a pixel
};

FormatInfo GetFormatInfo(u32 format);

constexpr bool IsCompressedFormat(u32 format) {
  return (format >= 49 && format <= 55) || (format >= 64 && format <= 79);
}

struct ElementExtents {
  u32 basePitch = 0, width = 0, height = 0;
};

// From pixels; never less than one element when the two differ.
ElementExtents ConvertToElements(const FormatInfo&, u32 chipClass, const ElementExtents& pixels);

// Linear base levels of three-component formats are padded as whole pixels.
u32 AdjustTripleWidth(const SurfaceInfoInput&, u32 width);
u32 AdjustTriplePitch(const SurfaceInfoInput&, u32 pitch);

}  // namespace roz
