#include "shader/pipeline/pass_constants.h"

#include <algorithm>
#include <cstring>

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "gpu/commands/recycled_buffer_list.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {

namespace {

SurfaceBase& GetMemory(VideoResource* block) { return *block->GetPlaneSet(kFrame)->GetPlane(0); }

}  // namespace

Result WriteRegisters(VideoDevice* device, VideoResource* block,
                      std::span<const IndexedEntry> registers) {
  const Result result = block->Lock(device, 0);
  if (result != kResultOk) {
    ROZ_LOG(kLogVideoProcess);
    return result;
  }
  ClearPassSurfaceMemory(block);
  StoreIndexedEntries(&GetMemory(block), registers.data(), u32(registers.size()), 0);
  block->Unlock(device);
  return kResultOk;
}

Result WriteDispatchHeader(VideoDevice* device, VideoResource* block, u32 width, u32 height,
                           const DispatchGrid& grid) {
  const IndexedEntry registers[] = {
      {0, {.u = {width, height, grid.depth, grid.dimensions}}},
      {1, {.u = {grid.groupWidth, grid.groupHeight, 1, 0}}},
      {2, {.u = {width / grid.groupWidth, height / grid.groupHeight, grid.depth, 0}}},
      {5, {.f = {0, 0.5f, 1, 2}}}};
  return WriteRegisters(device, block, {registers, grid.hasFractions ? 4u : 3u});
}

Result FillPassConstants(VideoDevice* device, VideoResource* block, u32 width, u32 height,
                         u32 blockWidth, u32 blockHeight) {
  return WriteDispatchHeader(
      device, block, width, height,
      {.groupWidth = blockWidth, .groupHeight = blockHeight, .hasFractions = true});
}

void ClearPassSurfaceMemory(VideoResource* locked) {
  const SurfaceBase& memory = GetMemory(locked);
  std::memset(memory.cpuAddress, 0, memory.GetSize());
}

void WriteTexCoordEntry(VideoResource* locked, u32 firstRegister, u32 width, u32 height) {
  const IndexedEntry registers[] = {
      {firstRegister, {.u = {width, height, 1, 0}}},
      {firstRegister + 1, {.f = {1.0f / f32(width), 1.0f / f32(height), 1, 0}}}};
  StoreIndexedEntries(&GetMemory(locked), registers, std::size(registers), 0);
}

PassConstantBlocks::PassConstantBlocks(VideoDevice* device) : device_(device) {}

PassConstantBlocks::~PassConstantBlocks() {
  for (VideoResource* const block : blocks) {
    if (block != nullptr) device_->DestroyResource(block);
  }
}

Result PassConstantBlocks::Add(u32 words, const ResourceCreateDesc& desc) {
  const auto next = std::ranges::find(blocks, nullptr);
  if (next == std::end(blocks)) return kResultFailed;
  return device_->CreateResource(next, words, 1, ResourceFormat::XRGB8888, desc);
}

}  // namespace roz
