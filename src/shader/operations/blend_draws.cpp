#include "shader/operations/blend_draws.h"

#include "shader/operations/quad_mapping.h"
#include "shader/operations/shader_draw.h"

namespace roz {

namespace {

using enum SurfaceFormat;

constexpr u8 kZero = kChannelZero;

// Into the first input, which the program reads where it writes.
Result BlendInPlace(VideoDevice* device, u32 operation, const TextureInput& to,
                    const TextureInput& overlay, const FloatRect& toRect, const FloatRect& fromRect,
                    const IndexedEntry& size) {
  const FloatRect texels = MapWithHalfTexel(fromRect);
  return RunShaderDraw(device, {.operation = operation,
                                .textures = TextureInputs{to, overlay},
                                .targets = ColorTargets{{to.surface, to.view.format, kNumberUnorm}},
                                .textureRect = &texels,
                                .positionRect = toRect,
                                .width = overlay.surface->GetWidthInFormat(RGBA8),
                                .height = overlay.surface->height,
                                .vertexEntries = {&size, 1}});
}

FloatRect Halve(const FloatRect& rect) {
  return {rect.left / 2, rect.top / 2, rect.right / 2, rect.bottom / 2};
}

// Differences weigh more the larger they are, along a line from 0.1 at 1.5 to 1 at `strength`.
Result BlendByDifference(VideoDevice* device, u32 operation, std::span<const ColorTarget> targets,
                         SurfaceBase* current, SurfaceBase* previous, f32 strength) {
  constexpr f32 kLeast = 0.1f, kFrom = 1.5f;
  const f32 slope = 0.9f / (strength - kFrom);
  const u32 width = current->GetWidthInFormat(RGBA8), height = current->height;
  const FloatRect whole = FloatRect::FromSize(width, height);
  const f32 row = 1.0f / f32(height);
  return RunShaderDraw(
      device,
      {.operation = operation,
       .jobTags = {kTagDenoise},
       .textures = TextureInputs{{current, {.format = RGBA8}}, {previous, {.format = RGBA8}}},
       .pixelConstants =
           Registers{FilledRegister(0, 255 * slope), FilledRegister(1, kLeast - kFrom * slope),
                     FilledRegister(2, kLeast)},
       .targets = targets,
       .textureRect = &whole,
       .positionRect = whole,
       .width = width,
       .height = height,
       .vertexEntries = Registers{Register(4, -2 * row, 2 * row, -row, row)}});
}

}  // namespace

// --- An AYUV picture over a video

Result BlendAyuvOverLuma(VideoDevice* device, SurfaceBase* luma, SurfaceBase* overlay,
                         const OverlayPlacement& placement, u32 operation) {
  const FloatRect& size = placement.size;
  return BlendInPlace(
      device, operation, {luma, {.format = R8, .channels = {0, kZero, kZero, kZero}}},
      {overlay, {.format = RGBA8, .channels = {2, 1, 0, 3}, .filter = kFilterLinear}},
      placement.toRect, placement.fromRect,
      Register(4, size.right - size.left, size.bottom - size.top));
}

Result BlendAyuvOverChroma(VideoDevice* device, SurfaceBase* chroma, SurfaceBase* overlay,
                           const OverlayPlacement& placement, u32 operation) {
  const FloatRect& size = placement.size;
  return BlendInPlace(
      device, operation, {chroma, {.format = RG8, .channels = {0, 1, kZero, kZero}}},
      {overlay, {.format = RGBA8, .channels = {1, 0, 2, 3}, .filter = kFilterLinear}},
      Halve(placement.toRect), placement.fromRect,
      Register(4, (size.right - size.left) / 2, (size.bottom - size.top) / 2));
}

Result BlendAyuvOverNv12(VideoDevice* device, SurfaceBase* luma, SurfaceBase* chroma,
                         SurfaceBase* overlay, const OverlayPlacement& placement, u32 operation) {
  const Result result = BlendAyuvOverLuma(device, luma, overlay, placement, operation);
  return result == kResultOk ? BlendAyuvOverChroma(device, chroma, overlay, placement, operation)
                             : result;
}

Result BlendAyuvOverYuy2(VideoDevice* device, SurfaceBase* yuy2, SurfaceBase* overlay,
                         const FloatRect& toRect, const FloatRect& fromRect) {
  return BlendInPlace(
      device, 27, {yuy2, {.format = RGBA8}},
      {overlay, {.format = RGBA8, .channels = {2, 1, 3, 0}, .filter = kFilterLinear}}, toRect,
      fromRect,
      Register(4, 2.0f * f32(yuy2->GetWidthInFormat(RGBA8)), f32(yuy2->height),
               1.0f / f32(overlay->GetWidthInFormat(RGBA8))));
}

// --- A picture with one before it

Result UpdateDifference(VideoDevice* device, SurfaceBase* to, SurfaceBase* current,
                        SurfaceBase* previous, f32 strength) {
  return BlendByDifference(device, 31,
                           ColorTargets{{to, RGBA8, kNumberUnorm}, {previous, RGBA8, kNumberUnorm}},
                           current, previous, strength);
}

Result MeasureDifference(VideoDevice* device, SurfaceBase* to, SurfaceBase* current,
                         SurfaceBase* previous, f32 strength) {
  return BlendByDifference(device, 32, ColorTargets{{to, RGBA8, kNumberUnorm}}, current, previous,
                           strength);
}

Result MixWithHistory(VideoDevice* device, SurfaceBase* to, SurfaceBase* current,
                      SurfaceBase* history, f32 weight) {
  const u32 width = current->GetWidthInFormat(RGBA8), height = current->height;
  const FloatRect whole = FloatRect::FromSize(width, height);
  return RunShaderDraw(
      device,
      {.operation = 48,
       .textures = TextureInputs{{history, {.format = RGBA8}}, {current, {.format = RGBA8}}},
       .pixelConstants = Registers{Register(0, weight)},
       .targets = ColorTargets{{to, RGBA8, kNumberUnorm}, {history, RGBA8, kNumberUnorm}},
       .textureRect = &whole,
       .positionRect = whole,
       .width = width,
       .height = height});
}

// --- Others

Result MixPictures(VideoDevice* device, SurfaceBase* to, SurfaceBase* first, SurfaceBase* second,
                   f32 weight) {
  const u32 width = first->GetWidthInFormat(R8), height = first->height;
  const FloatRect whole = FloatRect::FromSize(width, height);
  return RunShaderDraw(device, {.operation = 110,
                                .jobTags = {kTagSpectralDenoise},
                                .textures = TextureInputs{{first}, {second}},
                                .pixelConstants = Registers{Register(0, 0, weight, weight, weight)},
                                .targets = ColorTargets{{to, to->format, kNumberUnorm}},
                                .textureRect = &whole,
                                .positionRect = whole,
                                .width = width,
                                .height = height});
}

Result MixPicturePart(VideoDevice* device, SurfaceBase* to, SurfaceBase* first, SurfaceBase* second,
                      const FloatRect& rect, FloatPoint point, f32 weight) {
  const ElementMapping mapping = MapInElements(*to, *second, rect, point);
  return RunShaderDraw(
      device, {.operation = 111,
               .jobTags = {kTagSpectralDenoise},
               .textures = TextureInputs{{first, {.format = RGBA8}}, {second, {.format = RGBA8}}},
               .pixelConstants = Registers{Register(0, 0, weight, weight, weight)},
               .targets = ColorTargets{{to, RGBA8, kNumberUnorm}},
               .textureRect = &mapping.texels,
               .positionRect = mapping.position,
               .width = first->GetWidthInFormat(RGBA8),
               .height = first->height});
}

Result DrawLogo(VideoDevice* device, const LogoTargets& to, SurfaceBase* luma, SurfaceBase* chroma,
                SurfaceBase* logo, f32 alpha, const ColorConversionMatrix& toRgb,
                const ColorConversionMatrix& toYuv, const FloatRect& rect) {
  const auto rows = MatrixRows(toRgb, 3);
  const f32* const offsets = toYuv.m;
  const auto getColumn = [&](u32 column) {
    const f32* const m = toYuv.m + 3 + column;
    return Register(10 + column, m[6], m[3], m[0], offsets[column]);
  };
  return RunShaderDraw(
      device,
      {.operation = 86,
       .textures = TextureInputs{{luma, {.channels = {0, kZero, kZero, kZero}}},
                                 {chroma, {.channels = {1, 0, kZero, kZero}}},
                                 {logo}},
       .pixelConstants = Registers{Register(0, 1, alpha), rows[0], rows[1], rows[2],
                                   Register(9, 0, 1), getColumn(0), getColumn(1), getColumn(2),
                                   ReciprocalSize(13, luma->width, luma->height),
                                   ReciprocalSize(14, logo->width, logo->height)},
       .targets = ColorTargets{{to.topLuma, RG8, kNumberUnorm},
                               {to.bottomLuma, RG8, kNumberUnorm},
                               {to.chroma, RG8, kNumberUnorm}},
       .textureRect = &rect,
       .positionRect = Halve(rect),
       .width = luma->width,
       .height = luma->height});
}

Result RunChromaLookup(VideoDevice* device, SurfaceBase* to, SurfaceBase* chroma,
                       SurfaceBase* lookup, SurfaceBase* luma, const FloatRect& rect,
                       FloatPoint point, u32 operation, const f32 (&parameters)[5]) {
  const ElementMapping mapping = MapInElements(*to, *chroma, rect, point);
  const TextureInput table = {lookup, {.format = RG8, .channels = {0, 1, 0, 1}}};
  const TextureInput lumaInput = {luma, {.format = RGBA8}};
  const bool lumaComesFirst = operation == 53;
  return RunShaderDraw(
      device, {.operation = operation,
               .textures = TextureInputs{{chroma, {.format = RGBA8}},
                                         lumaComesFirst ? lumaInput : table,
                                         lumaComesFirst ? table : lumaInput},
               .pixelConstants = Registers{Register(0, parameters[0], parameters[1], parameters[2],
                                                    parameters[3]),
                                           Register(1, parameters[4])},
               .targets = ColorTargets{{to, RGBA8, kNumberUnorm}},
               .textureRect = &mapping.texels,
               .positionRect = mapping.position,
               .width = mapping.width,
               .height = mapping.height});
}

}  // namespace roz
