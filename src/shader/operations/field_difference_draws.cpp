/*
 * Compares three fields into two maps and condenses byte maps by running numbered shader
 * operations over quads. MapFieldDifferences covers the inner picture in a single draw, while the
 * three block functions go through Reduce, which writes one value for each four by four it reads.
 * Nothing is kept between calls: a caller chains the steps by handing the target of one draw to
 * the next as its source, and gets back what RunShaderDraw returns.
 */
#include "shader/operations/field_difference_draws.h"

#include "shader/operations/quad_mapping.h"
#include "shader/operations/shader_draw.h"

namespace roz {
namespace {

using enum SurfaceFormat;

// Byte level 20 on the scale where 255 is 1, about 0.078. MapFieldDifferences and
// MarkBlocksAboveLevel share it, so a change moves both.
constexpr f32 kLevel = 20.0f / 255;

// Viewed as RGBA8, a texel holds four neighbouring bytes, so the width is already quartered and
// only the height is divided by 4: a map of 64 by 64 bytes is measured as 16 by 16.
Result Reduce(VideoDevice* device, u32 operation, SurfaceBase* to, SurfaceBase* from, u32 width,
              u32 height, bool toNumbers, std::span<const IndexedEntry> constants = {}) {
  const FloatRect grid = QuarterGrid(width, height);
  const u32 numericClass = toNumbers ? kClassScaled : kClassNormalised;
  return RunShaderDraw(
      device, {.operation = operation,
               .jobTags = {kTagFieldDifferences},
               .textures = TextureInputs{{from, {.format = RGBA8, .numericClass = numericClass}}},
               .pixelConstants = constants,
               .targets = ColorTargets{{to, toNumbers ? R32F : R8,
                                        toNumbers ? kNumberFloat : kNumberUnorm}},
               .textureRect = &grid,
               .positionRect = grid,
               .width = from->GetWidthInFormat(RGBA8),
               .height = from->height / 4,
               .vertexEntries = Registers{Register(4, 0, 1.0f / f32(from->height))}});
}

}  // namespace

Result MapFieldDifferences(VideoDevice* device, SurfaceBase* firstMap, SurfaceBase* secondMap,
                           SurfaceBase* first, SurfaceBase* second, SurfaceBase* third,
                           const FieldDifferenceOptions& options) {
  const u32 width = second->GetWidthInFormat(RGBA8), height = second->height;
  // Leaves out one column on either side and the last two rows: 480 by 270 texels give 1 to 479
  // and 0 to 268.
  const FloatRect inner = {1, 0, f32(width) - 1, f32(height) - 2};
  FloatRect position = inner;
  if (options.isHalfWidth) position.right = f32(width / 2) - 1;
  const TextureView view = {.format = RGBA8, .numericClass = kClassScaled};
  // Register 1 is sent in either case, filled with zeros when stepsTexels is off.
  const IndexedEntry step = ReciprocalSize(1, width, height);
  return RunShaderDraw(
      device,
      {.operation = 9,
       .jobTags = {kTagFieldDifferences},
       .textures = TextureInputs{{first, view}, {second, view}, {third, view}},
       .pixelConstants =
           Registers{FilledRegister(0, 60), options.stepsTexels ? step : FilledRegister(1, 0),
                     FilledRegister(2, kLevel)},
       .targets = ColorTargets{{firstMap, RGBA8, kNumberUnorm}, {secondMap, RGBA8, kNumberUnorm}},
       .textureRect = &inner,
       .positionRect = position,
       .width = width,
       .height = height,
       .vertexEntries = Registers{ReciprocalSize(4, width, height)}});
}

Result SumBlocks(VideoDevice* device, SurfaceBase* to, SurfaceBase* from, u32 width, u32 height,
                 bool toNumbers) {
  return Reduce(device, 6, to, from, width, height, toNumbers);
}

Result FindGreatestOfBlocks(VideoDevice* device, SurfaceBase* to, SurfaceBase* from, u32 width,
                            u32 height) {
  return Reduce(device, 7, to, from, width, height, false);
}

Result MarkBlocksAboveLevel(VideoDevice* device, SurfaceBase* to, SurfaceBase* from, u32 width,
                            u32 height) {
  return Reduce(device, 8, to, from, width, height, false, Registers{FilledRegister(0, kLevel)});
}

}  // namespace roz
