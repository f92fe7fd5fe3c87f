/*
 * Fills rectangles, weaves two fields into a frame, blends two pictures and sharpens one. Each
 * function describes its work as a ShaderDraw, with rectangles in elements of the formats it binds
 * and its parameters in registers. RunShaderDraw then does the clipping, locking and drawing. The
 * lists are temporaries that last until it returns.
 */
#include "shader/operations/surface_draws.h"

#include "shader/operations/quad_mapping.h"
#include "shader/operations/shader_draw.h"

namespace roz {

using enum SurfaceFormat;

// The surface is used here before RunShaderDraw checks it, so it must not be null.
Result FillRect(VideoDevice* device, SurfaceBase* surface, const FloatRect& rect,
                SurfaceFormat format, u32 color) {
  // The lowest byte is channel 0: 0xFF804020 gives about 0.125, 0.251, 0.502 and 1.
  const auto getChannel = [&](u32 index) { return f32(color >> 8 * index & 0xFF) / 255; };
  return RunShaderDraw(device, {.operation = 45,
                                .pixelConstants = Registers{Register(
                                    0, getChannel(0), getChannel(1), getChannel(2), getChannel(3))},
                                .targets = ColorTargets{{surface, format}},
                                .positionRect = surface->ScaleRectToPlane(rect, format)});
}

Result WeaveFields(VideoDevice* device, SurfaceBase* frame, SurfaceBase* first, SurfaceBase* second,
                   const FloatRect& toRect, const FloatRect& fromRect) {
  // Four bytes at a time, if rows begin and end with such elements.
  const bool isInWords = HasWholeWords(*frame, toRect) && HasWholeWords(*first, fromRect);
  // Both sides change format together, so that an element of the target still matches one of the
  // source. In a format of one byte, columns 8 to 648 become 2 to 162.
  const SurfaceFormat target = isInWords ? RGBA8 : frame->format;
  const SurfaceFormat source = isInWords ? RGBA8 : first->format;
  FloatRect texels = first->ScaleRectToPlane(fromRect, source);
  // fromRect counts the rows of both fields together, and each surface holds half of them: 0 to
  // 1080 becomes 0 to 540.
  texels.top /= 2;
  texels.bottom /= 2;
  // Both textures share one rectangle, scaled by the size of `first`, so `second` has to be
  // equally large.
  return RunShaderDraw(
      device, {.operation = 44,
               .textures = TextureInputs{{first, {.format = source}}, {second, {.format = source}}},
               .targets = ColorTargets{{frame, target, kNumberUnorm}},
               .textureRect = &texels,
               .positionRect = frame->ScaleRectToPlane(toRect, target),
               .width = first->GetWidthInFormat(source),
               .height = first->height});
}

Result BlendByWeights(VideoDevice* device, SurfaceBase* to, SurfaceBase* first, SurfaceBase* second,
                      const FloatRect& toRect, FloatPoint firstFrom, FloatPoint secondFrom,
                      const f32 (&weights)[4]) {
  // Has the size of toRect, so the pictures are moved but not scaled.
  const FloatRect texels = {firstFrom.x, firstFrom.y, firstFrom.x + toRect.right - toRect.left,
                            firstFrom.y + toRect.bottom - toRect.top};
  // How far `second` is read from where `first` is, as a part of the picture: from 16 to 80 in a
  // width of 640 is 0.1. Being a difference, it still holds after the quad is clipped.
  const f32 x = (secondFrom.x - firstFrom.x) / f32(first->width);
  const f32 y = (secondFrom.y - firstFrom.y) / f32(first->height);
  return RunShaderDraw(
      device,
      {.operation = 68,
       .textures = TextureInputs{{first}, {second}},
       .pixelConstants = Registers{Register(0, weights[0], weights[1], weights[2], weights[3])},
       .targets = ColorTargets{{to, to->format}},
       .textureRect = &texels,
       .positionRect = toRect,
       .width = first->width,
       .height = first->height,
       .vertexEntries = Registers{Register(4, x, y)}});
}

Result SharpenByNeighbours(VideoDevice* device, SurfaceBase* to, SurfaceBase* from,
                           const FloatRect& rect, FloatPoint point, f32 strength) {
  const ElementMapping mapping = MapInElements(*to, *from, rect, point);
  // One texel in texture coordinates, such as 1/1280. Register 4 holds it with both signs, for the
  // neighbours on either side and those above and below.
  const f32 x = 1.0f / f32(mapping.width), y = 1.0f / f32(mapping.height);
  // The channel order 2, 1, 0, 3 exchanges red and blue on reading, and the target's swap of 1
  // changes them back, so the two must stay together. Strength goes in as a quarter: 0.8 becomes
  // 0.2.
  return RunShaderDraw(
      device,
      {.operation = 24,
       .jobTags = {kTagSharpen},
       .textures = TextureInputs{{from, {.format = RGBA8, .channels = {2, 1, 0, 3}}}},
       .pixelConstants = Registers{FilledRegister(0, 10.0f / 255), Register(1, strength * 0.25f),
                                   FilledRegister(2, 25.0f / 255)},
       .targets = ColorTargets{{to, RGBA8, kNumberUnorm, 1}},
       .textureRect = &mapping.texels,
       .positionRect = mapping.position,
       .width = mapping.width,
       .height = mapping.height,
       .vertexEntries = Registers{Register(4, -x, x, -y, y)}});
}

}  // namespace roz
