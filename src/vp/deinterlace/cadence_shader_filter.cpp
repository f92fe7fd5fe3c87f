#include "vp/deinterlace/cadence_shader_filter.h"

#include <algorithm>

#include "core/device/video_device.h"
#include "core/float_rect.h"
#include "core/resource/video_resource.h"
#include "core/resource/write_buffer.h"
#include "core/video/surface_blitter.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"
#include "shader/operations/field_difference_draws.h"

namespace roz {
namespace {

constexpr u32 kBlock = 64;

Result SumToBytes(VideoDevice* device, SurfaceBase* to, SurfaceBase* from, u32 width, u32 height) {
  return SumBlocks(device, to, from, width, height, false);
}

Result SumToNumbers(VideoDevice* device, SurfaceBase* to, SurfaceBase* from, u32 width,
                    u32 height) {
  return SumBlocks(device, to, from, width, height, true);
}

// Calls `take` with the value of each block that a field has.
template <typename T, typename Take>
Result ReadBlocks(VideoDevice* device, const WorkSurface& blocks, const VideoResource& picture,
                  const Take& take) {
  // An older frame's work.
  const Result result = blocks.Get()->Lock(device, kLockReadOnly | kLockNoFlush);
  if (result != kResultOk) return result;
  const SurfaceBase& plane = *blocks.GetPlane();
  const u32 pitch = plane.GetPitchInFormat(SurfaceFormat::R8);
  const u32 across = DivideUp(picture.width, kBlock), down = DivideUp(picture.height / 2, kBlock);
  for (u32 row = 0; row < down; ++row) {
    std::for_each_n(reinterpret_cast<const T*>(plane.cpuAddress + row * pitch), across, take);
  }
  blocks.Get()->Unlock(device);
  return kResultOk;
}

}  // namespace

void CadenceShaderFilter::ReleaseResources(VideoDevice*) {
  for (WorkSurface* const surface : {&combMap_, &motionMap_, &quarter_, &sixteenth_}) {
    surface->Release();
  }
  for (BlockMeasures& blocks : blocks_) {
    for (WorkSurface* const surface : {&blocks.combs, &blocks.moving, &blocks.greatest}) {
      surface->Release();
    }
  }
}

Result CadenceShaderFilter::CreateResources(VideoDevice* device, const VideoResource& picture,
                                            u32 width, u32 height) {
  if (blocks_[1].greatest.Get() != nullptr) return kResultOk;  // the last one

  // The draws leave out the edges of the maps.
  const auto makeMap = [&](WorkSurface& map, u32 width, u32 height, ResourceFormat format) {
    const Result result = map.EnsureFor(device, picture, width, height, format);
    return result == kResultOk ? device->surfaceBlitter->ColorFill(device, map.Get(), 0) : result;
  };
  Result result = makeMap(combMap_, width / 4, height, ResourceFormat::XRGB8888);
  if (result == kResultOk) {
    result = makeMap(motionMap_, width / 4, height, ResourceFormat::XRGB8888);
  }
  if (result == kResultOk) result = makeMap(quarter_, width / 4, height / 4, ResourceFormat::X8);
  if (result == kResultOk) {
    result = makeMap(sixteenth_, width / 16, height / 16, ResourceFormat::X8);
  }

  // The first field finds zeros that no work of the GPU has to write before.
  const auto makeBlocks = [&](WorkSurface& blocks, ResourceFormat format) {
    constexpr ResourceCreateDesc kReadBack = {.heapType = kHeapPreferAgp, .accessKind = 3};
    if (result != kResultOk) return;
    result = blocks.Ensure(device, width / kBlock, height / kBlock, format, kReadBack);
    if (result == kResultOk) result = blocks.Get()->Lock(device, kLockRewrite);
    if (result != kResultOk) return;
    ClearLockedBuffer(blocks.Get());
    result = blocks.Get()->Unlock(device);
  };
  for (BlockMeasures& blocks : blocks_) {
    makeBlocks(blocks.combs, ResourceFormat::XRGB8888);
    makeBlocks(blocks.moving, ResourceFormat::XRGB8888);
    makeBlocks(blocks.greatest, ResourceFormat::X8);
  }
  return result;
}

Result CadenceShaderFilter::MeasureField(VideoDevice* device, const PassFieldTable& fields,
                                         bool secondField, u32 turn) {
  SurfaceBase *const current = fields.current->GetPlane(0), *const next = fields.next->GetPlane(0),
                     *const afterNext = fields.afterNext->GetPlane(0);
  SurfaceBase *const combs = combMap_.GetPlane(), *const motion = motionMap_.GetPlane(),
                     *const quarter = quarter_.GetPlane(), *const sixteenth = sixteenth_.GetPlane();
  const BlockMeasures& to = blocks_[turn];
  Result result = MapFieldDifferences(device, combs, motion, current, next, afterNext,
                                      {.stepsTexels = secondField});

  // Each draw makes one value of four by four.
  const struct {
    Result (*reduce)(VideoDevice*, SurfaceBase* to, SurfaceBase* from, u32 width, u32 height);
    SurfaceBase *from, *to;
    u32 scale;  // of `from`
  } steps[] = {{MarkBlocksAboveLevel, motion, quarter, 1},
               {SumToBytes, quarter, sixteenth, 4},
               {SumToNumbers, sixteenth, to.moving.GetPlane(), 16},
               {FindGreatestOfBlocks, motion, quarter, 1},
               {FindGreatestOfBlocks, quarter, sixteenth, 4},
               {FindGreatestOfBlocks, sixteenth, to.greatest.GetPlane(), 16},
               {SumToBytes, combs, quarter, 1},
               {SumToBytes, quarter, sixteenth, 4},
               {SumToNumbers, sixteenth, to.combs.GetPlane(), 16}};
  for (const auto& step : steps) {
    if (result != kResultOk) return result;
    result = step.reduce(device, step.to, step.from, DivideUp(next->width, step.scale),
                         DivideUp(next->height, step.scale));
  }
  return result;
}

Result CadenceShaderFilter::ReadMeasures(VideoDevice* device, const VideoResource& picture,
                                         u32 turn, Measures* measures) {
  const BlockMeasures& from = blocks_[turn];
  f32 combs = 0, moving = 0;
  Result result = ReadBlocks<f32>(device, from.combs, picture, [&](f32 value) { combs += value; });
  if (result == kResultOk) {
    result = ReadBlocks<f32>(device, from.moving, picture, [&](f32 value) { moving += value; });
  }
  u8 greatest = 0;
  if (result == kResultOk) {
    result = ReadBlocks<u8>(device, from.greatest, picture,
                            [&](u8 value) { greatest = std::max(greatest, value); });
  }
  *measures = {TruncateTo<i32>(combs), TruncateTo<i32>(moving), greatest};
  return result;
}

}  // namespace roz
