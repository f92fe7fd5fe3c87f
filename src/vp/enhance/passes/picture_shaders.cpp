/*
 * Blends two pictures into a third surface with one shader draw, either over the whole picture or
 * over a part placed at a point. Both ways pass the weight through the same register and return
 * the result of the draw unchanged.
 */
#include "vp/enhance/passes/picture_shaders.h"

#include "shader/operations/quad_mapping.h"
#include "shader/operations/shader_draw.h"

namespace roz {
namespace {

using enum SurfaceFormat;

// The weight is repeated in three components of the register, so 0.25 arrives as 0.25 in each.
IndexedEntry GetWeights(f32 weight) { return Register(0, 0, weight, weight, weight); }

}  // namespace

Result MixPictures(VideoDevice* device, SurfaceBase* to, SurfaceBase* first, SurfaceBase* second,
                   f32 weight) {
  // The first picture alone sets the size; the second and the output are not consulted.
  const u32 width = first->GetWidthInFormat(R8), height = first->height;
  const FloatRect whole = FloatRect::FromSize(width, height);
  return RunShaderDraw(device, {.operation = 110,
                                .usageBits = {33, -1},
                                .textures = TextureInputs{{first}, {second}},
                                .pixelConstants = Registers{GetWeights(weight)},
                                .targets = ColorTargets{{to, to->format, kNumberUnorm}},
                                .textureRect = &whole,
                                .positionRect = whole,
                                .width = width,
                                .height = height});
}

Result MixPicturePart(VideoDevice* device, SurfaceBase* to, SurfaceBase* first, SurfaceBase* second,
                      const FloatRect& rect, FloatPoint point, f32 weight) {
  // Every surface is viewed as RGBA8 here, so widths count four-byte elements: 1920 bytes across
  // make 480. The mapping has to be in the same units.
  const ElementMapping mapping = MapInElements(*to, *second, rect, point);
  return RunShaderDraw(
      device, {.operation = 111,
               .usageBits = {33, -1},
               .textures = TextureInputs{{first, {.format = RGBA8}}, {second, {.format = RGBA8}}},
               .pixelConstants = Registers{GetWeights(weight)},
               .targets = ColorTargets{{to, RGBA8, kNumberUnorm}},
               .textureRect = &mapping.texels,
               .positionRect = mapping.position,
               .width = first->GetWidthInFormat(RGBA8),
               .height = first->height});
}

}  // namespace roz
