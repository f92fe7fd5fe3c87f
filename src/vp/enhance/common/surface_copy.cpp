#include "vp/enhance/common/surface_copy.h"

#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "core/video/surface_blitter.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"
#include "vp/steps/kernel_geometry.h"

namespace roz {
namespace {

constexpr u32 kCopyBufferRect = 3;

// The kernel moves words. kResultNotHandled: not this pair, or not on this GPU.
Result CopyPlane(VideoDevice* device, VideoResource* from, VideoResource* to, u32 index) {
  const SurfaceBase* const source = GetFramePlane(from, index);
  const SurfaceBase* const target = GetFramePlane(to, index);
  if (source == nullptr || target == nullptr) return kResultNotHandled;
  const u32 width = source->GetWidthInFormat(SurfaceFormat::R8), height = source->height;
  const u32 fromPitch = source->GetPitchInFormat(SurfaceFormat::R8);
  const u32 toPitch = target->GetPitchInFormat(SurfaceFormat::R8);
  if (target->GetWidthInFormat(SurfaceFormat::R8) != width || target->height != height ||
      (width | fromPitch | toPitch) % sizeof(u32) != 0) {
    return kResultNotHandled;
  }
  KernelLauncher launch(device, kCopyBufferRect);
  if (!launch.HasKernel()) return kResultNotHandled;
  launch.Buffer(from, index);
  launch.Buffer(to, index);
  const u32 origin[2] = {}, region[] = {width / 4, height};
  AddValues(launch, origin, origin, region, fromPitch / 4, toPitch / 4);
  const u32 local[] = {8, 8}, global[] = {(width / 4 + 7) & ~7u, RoundUp(height, 8)};
  return launch.Run(2, global, local) ? kResultOk : kResultFailed;
}

}  // namespace

Result CopySurface(VideoDevice* device, VideoResource* from, VideoResource* to) {
  const bool hasPlanes = from->IsNv12Family() && to->IsNv12Family() &&
                         from->GetPlaneSet(kFrame) != nullptr && to->GetPlaneSet(kFrame) != nullptr;
  if (hasPlanes && !from->ownLayout && !to->ownLayout) {
    Result result = CopyPlane(device, from, to, 0);
    if (result == kResultOk) result = CopyPlane(device, from, to, 1);
    if (result != kResultNotHandled) return result;
  }
  return device->surfaceBlitter->BltWithFormats(device, to, from);
}

Result CopySurfaceRegion(VideoDevice* device, VideoResource* from, VideoResource* to,
                         const FloatRect& rect, FloatPoint point) {
  const bool isWhole = point == FloatPoint{} &&
                       rect == FloatRect::FromSize(from->width, from->height) &&
                       from->width == to->width && from->height == to->height;
  if (isWhole) return CopySurface(device, from, to);
  const FloatRect toRect = {point.x, point.y, point.x + rect.right - rect.left,
                            point.y + rect.bottom - rect.top};
  return device->surfaceBlitter->BltWithFormats(device, to, from, &toRect, &rect);
}

}  // namespace roz
