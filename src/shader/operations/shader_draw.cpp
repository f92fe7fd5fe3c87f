/*
 * Draws one pixel operation to its targets, as a quad or as rectangles out of the caller's
 * vertices. A quad is first clipped to the targets, and SetConstants turns what is left into the
 * first vertex registers. RunShaderDraw sets everything up under the lock, from the operation to
 * the targets, before it draws and then syncs the targets. A failing step returns before the draw.
 */
#include "shader/operations/shader_draw.h"

#include <algorithm>

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/video/picture_place.h"
#include "gpu/commands/command_writer.h"
#include "shader/engine/device_lock.h"
#include "shader/engine/shader_engine.h"

namespace roz {

namespace {

// Leaves 12 entries to the caller. IsComplete checks this, so the copy in SetConstants stays
// inside its array.
constexpr u32 kCorners = 4, kMostVertexEntries = 16;
constexpr u32 kFilterWeights = 0x2500;  // register

bool IsComplete(const ShaderDraw& draw) {
  const auto isThere = [](const auto& binding) { return binding.surface != nullptr; };
  return std::ranges::all_of(draw.textures, isThere) &&
         std::ranges::all_of(draw.targets, isThere) &&
         draw.vertexEntries.size() <= kMostVertexEntries - kCorners;
}

// replacesQuad concerns the registers only: without a vertexSource, RunShaderDraw still calls
// DrawQuad, with corners from the caller's entries.
bool HasQuad(const ShaderDraw& draw) { return !draw.replacesQuad && draw.vertexSource == nullptr; }

// Leaves what all targets have, since no GPU stops at the end of one. False: that is nothing.
bool ClipToTargets(const ShaderDraw& draw, PicturePlace* quad) {
  // Targets of 1920 by 1080 and 960 by 540 leave at most 960 by 540.
  FloatRect window = quad->to;
  for (const ColorTarget& target : draw.targets) {
    const SurfaceBase& surface = *target.surface;
    window = Intersect(
        window, FloatRect::FromSize(surface.GetWidthInFormat(target.format), surface.height));
  }
  return quad->ClipTo(window);
}

Result SetConstants(VideoDevice* device, const ShaderDraw& draw, const PicturePlace& quad) {
  ShaderEngine& engine = *device->shaderEngine;
  if (!HasQuad(draw)) {
    return engine.SetConstants(device, draw.pixelConstants, draw.vertexEntries);
  }
  IndexedEntry entries[kMostVertexEntries] = {};
  BuildQuad(draw.textureRect != nullptr ? &quad.from : nullptr, quad.to, entries, draw.width,
            draw.height, draw.rotation);
  // The corners fill the first four entries, so the caller's go behind them, such as register 4 in
  // BlendByWeights.
  std::ranges::copy(draw.vertexEntries, entries + kCorners);
  return engine.SetConstants(device, draw.pixelConstants,
                             {entries, kCorners + draw.vertexEntries.size()});
}

}  // namespace

Result RunShaderDraw(VideoDevice* device, const ShaderDraw& draw) {
  if (device == nullptr || device->shaderEngine == nullptr || !IsComplete(draw)) {
    ROZ_LOG(kLogShaderState);
    return kResultFailed;
  }
  // A copy that clipping may change. SetConstants builds the corners from it and not from the
  // draw's own rectangles.
  PicturePlace quad = {draw.textureRect != nullptr ? *draw.textureRect : FloatRect(),
                       draw.positionRect, draw.rotation};
  // Having nothing left to draw is a success, and it returns before the lock and BeginOperation.
  if (HasQuad(draw) && !ClipToTargets(draw, &quad)) return kResultOk;
  const DeviceLock lock(device);
  ShaderEngine& engine = *device->shaderEngine;
  Result result = engine.BeginOperation(device, draw.operation, draw.fetchInputs);
  if (result != kResultOk) return result;

  CommandWriter* const writer = device->GetWriter(kEngineMain);
  for (const JobTag tag : draw.jobTags) {
    if (tag != kTagNone) writer->SetJobTagBit(tag);
  }
  // One register takes all the words in turn, since each word itself names its phase, pair and
  // direction.
  for (const u32 word : draw.filterWeights) {
    writer->SetConfigRegister(device, kFilterWeights, word);
  }
  u32 slot = 0;
  for (const TextureInput& input : draw.textures) {
    input.surface->BindTexture(device, slot++, input.view);
  }
  result = SetConstants(device, draw, quad);
  if (result != kResultOk) return result;

  slot = 0;
  for (const ColorTarget& target : draw.targets) {
    target.surface->BindColorTarget(device, slot++, target.format, target.numberFormat,
                                    target.swap);
  }
  if (draw.vertexSource != nullptr) {
    engine.DrawRectList(device, *draw.vertexSource, draw.starts);
  } else {
    engine.DrawQuad(device);
  }
  for (const ColorTarget& target : draw.targets) target.surface->SyncSurface(device);
  return kResultOk;
}

}  // namespace roz
