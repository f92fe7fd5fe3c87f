#include "vp/enhance/common/plane_region.h"

#include <algorithm>

#include "core/device/video_device.h"
#include "core/video/surface_blitter.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"

namespace roz {
namespace {

constexpr u32 kBlock = 4;

f32 RoundUp(f32 edge) { return f32((TruncateTo<u32>(edge) + kBlock - 1) / kBlock * kBlock); }
f32 RoundDown(f32 edge) { return f32(TruncateTo<u32>(edge) / kBlock * kBlock); }

}  // namespace

PlaneRegion::PlaneRegion(const SurfaceBase& target, const SurfaceBase& source,
                         const FloatRect& picture, FloatPoint point)
    : rect(source.ScaleRectToSurface(picture)), to(target.ScaleSizeToSurface(point)) {
  const f32 width = f32(source.width), height = f32(source.height);
  rect = {std::clamp(rect.left, 0.0f, width), std::clamp(rect.top, 0.0f, height),
          std::clamp(rect.right, 0.0f, width), std::clamp(rect.bottom, 0.0f, height)};
  inner = {RoundUp(rect.left), RoundUp(rect.top), RoundDown(rect.right), RoundDown(rect.bottom)};
  inner.right = std::max(inner.right, inner.left);
  inner.bottom = std::max(inner.bottom, inner.top);
  const i32 x = TruncateTo<i32>(to.x) - TruncateTo<i32>(rect.left);
  const i32 y = TruncateTo<i32>(to.y) - TruncateTo<i32>(rect.top);
  byteOffset =
      y * i32(target.GetPitchInFormat(SurfaceFormat::R8)) + x * i32(target.bytesPerElement);
}

Result CopyBorderStrips(VideoDevice* device, SurfaceBase* to, SurfaceBase* from,
                        const PlaneRegion& region) {
  const FloatRect &rect = region.rect, &inner = region.inner;
  const FloatRect strips[] = {
      {rect.left, rect.top, std::min(inner.left, rect.right), rect.bottom},
      {std::max(inner.right, inner.left), rect.top, rect.right, rect.bottom},
      {inner.left, rect.top, inner.right, std::min(inner.top, rect.bottom)},
      {inner.left, inner.bottom, inner.right, rect.bottom}};
  for (const FloatRect& strip : strips) {
    if (strip.right <= strip.left || strip.bottom <= strip.top) continue;
    const f32 x = region.to.x - rect.left, y = region.to.y - rect.top;
    const FloatRect target = {strip.left + x, strip.top + y, strip.right + x, strip.bottom + y};
    const Result result =
        device->surfaceBlitter->ConvertSurfaceRect(device, to, from, &target, &strip);
    if (result != kResultOk) return result;
  }
  return kResultOk;
}

}  // namespace roz
