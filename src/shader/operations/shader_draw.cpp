#include "shader/operations/shader_draw.h"

#include <algorithm>

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "gpu/commands/command_writer.h"
#include "shader/engine/device_lock.h"
#include "shader/engine/shader_engine.h"

namespace roz {

namespace {

constexpr u32 kCorners = 4, kMostVertexEntries = 16;
constexpr u32 kFilterWeights = 0x2500;  // register

bool IsComplete(const ShaderDraw& draw) {
  const auto isThere = [](const auto& binding) { return binding.surface != nullptr; };
  return std::ranges::all_of(draw.textures, isThere) &&
         std::ranges::all_of(draw.targets, isThere) &&
         draw.vertexEntries.size() <= kMostVertexEntries - kCorners;
}

Result SetConstants(VideoDevice* device, const ShaderDraw& draw) {
  ShaderEngine& engine = *device->shaderEngine;
  if (draw.replacesQuad || draw.vertexSource != nullptr) {
    return engine.SetConstants(device, draw.pixelConstants, draw.vertexEntries);
  }
  IndexedEntry entries[kMostVertexEntries] = {};
  BuildQuad(draw.textureRect, draw.positionRect, entries, draw.width, draw.height, draw.rotation);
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
  const DeviceLock lock(device);
  ShaderEngine& engine = *device->shaderEngine;
  Result result = engine.BeginOperation(device, draw.operation, draw.fetchInputs);
  if (result != kResultOk) return result;

  CommandWriter* const writer = device->GetWriter(kEngineMain);
  for (const JobTag tag : draw.jobTags) {
    if (tag != kTagNone) writer->SetJobTagBit(tag);
  }
  for (const u32 word : draw.filterWeights) {
    writer->SetConfigRegister(device, kFilterWeights, word);
  }
  u32 slot = 0;
  for (const TextureInput& input : draw.textures) {
    input.surface->BindTexture(device, slot++, input.view);
  }
  result = SetConstants(device, draw);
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
