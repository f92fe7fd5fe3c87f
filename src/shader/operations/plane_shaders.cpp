/*
 * Turns a request for a pass over whole planes into one shader dispatch, choosing the format each
 * surface is seen in and counting thread groups from the target. The two entries for a single
 * plane check the target and share a helper that binds one texture and one target. The entry for
 * two planes binds the picture with its history, three buffers and two constant surfaces itself.
 * Each returns the dispatch's result, or kResultFailed when a surface it checks is null.
 */
#include "shader/operations/plane_shaders.h"

#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"
#include "shader/operations/shader_dispatch.h"
#include "shader/operations/shader_draw.h"

namespace roz {
namespace {

Result RunOnPlane(VideoDevice* device, u32 operation, SurfaceBase* to, SurfaceFormat toFormat,
                  SurfaceBase* from, SurfaceFormat fromFormat,
                  std::span<SurfaceBase* const> constants, u32 rows) {
  const TextureInput texture = {from, {.format = fromFormat}};
  const ColorTarget target = {to, toFormat};
  // Counts round up so that a partial group still covers the edge: 1920 one-byte samples seen as
  // RGBA8 are 480 elements, so 30 groups of 16; 1080 rows make 270 groups of 4.
  return RunShaderDispatch(
      device, {.operation = operation,
               .constants = constants,
               .textures = {&texture, 1},
               .targets = {&target, 1},
               .groups = {DivideUp(to->GetWidthInFormat(toFormat), 16), DivideUp(rows, 4), 1},
               .threads = {16, 4}});
}

// Four samples to an element, whatever their size.
SurfaceFormat GetQuadFormat(const SurfaceBase& plane) {
  return plane.format == SurfaceFormat::R16 ? SurfaceFormat::RGBA16 : SurfaceFormat::RGBA8;
}

}  // namespace

Result RunPlaneShader(VideoDevice* device, u32 operation, SurfaceBase* to, SurfaceFormat toFormat,
                      SurfaceBase* from, SurfaceFormat fromFormat, SurfaceBase* constants) {
  if (to == nullptr) return kResultFailed;
  return RunOnPlane(device, operation, to, toFormat, from, fromFormat, {&constants, 1}, to->height);
}

Result RunHalfHeightPlaneShader(VideoDevice* device, SurfaceBase* to, SurfaceBase* from) {
  if (to == nullptr) return kResultFailed;
  // An odd height rounds down: 1081 rows give 540, hence 135 groups.
  return RunOnPlane(device, 192, to, SurfaceFormat::RGBA8, from, SurfaceFormat::R8, {},
                    to->height / 2);
}

Result RunDualPlaneShader(VideoDevice* device, u32 operation, const DualPlanePass& pass) {
  // These four are dereferenced below for their formats; the other members are passed on as they
  // are.
  for (const SurfaceBase* plane : {pass.to, pass.toHistory, pass.from, pass.fromHistory}) {
    if (plane == nullptr) return kResultFailed;
  }
  SurfaceBase* const constants[] = {pass.threads, pass.constants};
  const TextureInput textures[] = {
      {pass.from, {.format = GetQuadFormat(*pass.from)}},
      {pass.fromHistory, {.format = GetQuadFormat(*pass.fromHistory)}}};
  const ColorTarget targets[] = {{pass.to, GetQuadFormat(*pass.to)},
                                 {pass.toHistory, GetQuadFormat(*pass.toHistory)}};
  const auto getBuffer = [](SurfaceBase* surface, u32 index) -> BufferBinding {
    return {.surface = surface, .valueIndex = index, .elementBytes = 4, .count = 256};
  };
  const BufferBinding buffers[] = {getBuffer(pass.curve, 0), getBuffer(pass.previousHistogram, 1),
                                   getBuffer(pass.histogram, 2)};
  // Only the width sets the group count: 480 elements make 15 groups of 32, while the 16 groups
  // down are fixed.
  const u32 width = pass.to->GetWidthInFormat(targets[0].format);
  return RunShaderDispatch(device, {.operation = operation,
                                    .constants = constants,
                                    .textures = textures,
                                    .buffers = buffers,
                                    .targets = targets,
                                    .groups = {DivideUp(width, 32), 16, 1},
                                    .threads = {32, 8}});
}

}  // namespace roz
