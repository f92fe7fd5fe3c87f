#pragma once

#include <array>
#include <cmath>

#include "core/float_rect.h"
#include "core/video/color_conversion.h"
#include "gpu/commands/recycled_buffer_list.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"

// Rectangles and registers that many draws have in common.
namespace roz {

inline FloatRect WholeSurface(const SurfaceBase& surface) {
  return FloatRect::FromSize(surface.width, surface.height);
}

// Where filtering starts at the centre of a texel.
constexpr FloatRect MapWithHalfTexel(const FloatRect& rect) {
  return {rect.left + 0.5f, rect.top + 0.5f, rect.right + 0.5f, rect.bottom + 0.5f};
}

// One element for each four by four of a picture.
constexpr FloatRect QuarterGrid(u32 width, u32 height) {
  return FloatRect::FromSize(DivideUp(width, 4), DivideUp(height, 4));
}

// Whether the rows of a rectangle begin and end with whole elements of four bytes.
inline bool HasWholeWords(const SurfaceBase& surface, const FloatRect& rect) {
  const FloatRect words = surface.ScaleRectToPlane(rect, SurfaceFormat::RGBA8);
  return std::floor(words.left) == words.left && std::floor(words.right) == words.right;
}

// A part of a surface that keeps its size at a point of another one, both seen in elements of four
// bytes.
struct ElementMapping {
  FloatRect texels, position;
  u32 width = 0, height = 0;  // of the source
};

inline ElementMapping MapInElements(const SurfaceBase& to, const SurfaceBase& from,
                                    const FloatRect& rect, FloatPoint point) {
  const auto scale = [](const SurfaceBase& surface, const FloatRect& part) {
    FloatRect elements = surface.ScaleRectToPlane(part, SurfaceFormat::RGBA8);
    elements.right = std::ceil(elements.right);  // as many of both
    return elements;
  };
  return {scale(from, rect),
          scale(to, {point.x, point.y, point.x + rect.right - rect.left,
                     point.y + rect.bottom - rect.top}),
          from.GetWidthInFormat(SurfaceFormat::RGBA8), from.height};
}

constexpr IndexedEntry Register(u32 index, f32 x, f32 y = 0, f32 z = 0, f32 w = 0) {
  return {index, {{x, y, z, w}}};
}

constexpr IndexedEntry FilledRegister(u32 index, f32 value) {
  return Register(index, value, value, value, value);
}

// From one texel to the next.
constexpr IndexedEntry ReciprocalSize(u32 index, u32 width, u32 height) {
  return Register(index, 1.0f / f32(width), 1.0f / f32(height));
}

// The offsets become the fourth column.
inline std::array<IndexedEntry, 3> MatrixRows(const ColorConversionMatrix& matrix, u32 firstIndex) {
  f32 rows[12];
  matrix.GetWithScaledOffsets(rows);
  std::array<IndexedEntry, 3> entries;
  for (u32 i = 0; i < 3; ++i) {
    const f32* const row = rows + 4 * i;
    entries[i] = Register(firstIndex + i, row[0], row[1], row[2], row[3]);
  }
  return entries;
}

}  // namespace roz
