#include "vp/compose/compose_rects.h"

#include <algorithm>

#include "core/resource/video_resource.h"

namespace roz {
namespace {

// As std::clamp, but the bounds may be exchanged and the value may be no number.
f32 ClampTo(f32 value, f32 low, f32 high) { return std::min(std::max(low, value), high); }

FloatRect ClampTo(const FloatRect& rect, const FloatRect& bounds) {
  return {ClampTo(rect.left, bounds.left, bounds.right),
          ClampTo(rect.top, bounds.top, bounds.bottom),
          ClampTo(rect.right, bounds.left, bounds.right),
          ClampTo(rect.bottom, bounds.top, bounds.bottom)};
}

}  // namespace

FloatRect ToFloatRect(const PcomRect& rect) {
  return {f32(rect.left), f32(rect.top), f32(rect.right), f32(rect.bottom)};
}

PcomRect TruncateRect(const FloatRect& rect) {
  return {TruncateTo<i32>(rect.left), TruncateTo<i32>(rect.top), TruncateTo<i32>(rect.right),
          TruncateTo<i32>(rect.bottom)};
}

FloatRect RotateRect(const FloatRect& rect, const VideoResource& surface, u32 rotation) {
  const f32 width = f32(surface.width), height = f32(surface.height);
  switch (rotation) {
    case 90:
      return {width - rect.bottom, rect.left, width - rect.top, rect.right};
    case 180:
      return {width - rect.right, height - rect.bottom, width - rect.left, height - rect.top};
    case 270:
      return {rect.top, height - rect.right, rect.bottom, height - rect.left};
    default:
      return rect;
  }
}

FloatRect NormalizeRotatedRect(const FloatRect& rect, const VideoResource& surface, u32 rotation) {
  const f32 width = f32(surface.width), height = f32(surface.height);
  const FloatRect turned = RotateRect(rect, surface, rotation);
  return {turned.left / width, turned.top / height, turned.right / width, turned.bottom / height};
}

FloatRect ClampRectToSurface(const FloatRect& rect, const VideoResource& surface) {
  return ClampTo(rect, FloatRect::FromSize(surface.width, surface.height));
}

FloatRect ClampRectToRotatedSurface(const FloatRect& rect, const VideoResource& surface,
                                    u32 rotation) {
  if (!IsOnSide(rotation)) return ClampRectToSurface(rect, surface);
  return ClampTo(rect, FloatRect::FromSize(surface.height, surface.width));
}

PcomRect ClampIntRectToRect(const PcomRect& rect, const FloatRect& bounds) {
  return TruncateRect(ClampTo(ToFloatRect(rect), bounds));
}

}  // namespace roz
