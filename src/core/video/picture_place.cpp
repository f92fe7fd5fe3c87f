#include "core/video/picture_place.h"

#include <algorithm>
#include <cmath>
#include <utility>

#include "gpu/surfaces/surface_base.h"

namespace roz {

FloatRect Intersect(const FloatRect& a, const FloatRect& b) {
  return {std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
          std::min(a.bottom, b.bottom)};
}

FloatRect AddNeighbours(const FloatRect& part, const FloatRect& whole) {
  constexpr f32 kSamples = 16;
  return Intersect(
      {part.left - kSamples, part.top - kSamples, part.right + kSamples, part.bottom + kSamples},
      whole);
}

std::array<FloatRect, 4> GetBands(const FloatRect& whole, const FloatRect& part) {
  return {{{whole.left, whole.top, whole.right, part.top},
           {whole.left, part.bottom, whole.right, whole.bottom},
           {whole.left, part.top, part.left, part.bottom},
           {part.right, part.top, whole.right, part.bottom}}};
}

FloatPoint PicturePlace::GetScaledSize() const {
  const f32 width = to.right - to.left, height = to.bottom - to.top;
  return rotation == 90 || rotation == 270 ? FloatPoint{height, width} : FloatPoint{width, height};
}

FloatRect PicturePlace::GetSource(const FloatRect& part) const {
  f64 width = f64(to.right) - to.left, height = f64(to.bottom) - to.top;
  if (!(width != 0 && height != 0)) return from;

  // Distances from the corner of the destination, then of the picture as it lies in its surface.
  const f64 left = f64(part.left) - to.left, top = f64(part.top) - to.top,
            right = f64(part.right) - to.left, bottom = f64(part.bottom) - to.top;
  f64 x[] = {left, right}, y[] = {top, bottom};
  if (rotation == 90) {
    x[0] = top, x[1] = bottom;
    y[0] = width - right, y[1] = width - left;
  } else if (rotation == 180) {
    x[0] = width - right, x[1] = width - left;
    y[0] = height - bottom, y[1] = height - top;
  } else if (rotation == 270) {
    x[0] = height - bottom, x[1] = height - top;
    y[0] = left, y[1] = right;
  }
  if (rotation == 90 || rotation == 270) std::swap(width, height);

  const auto mapX = [&](f64 distance) {
    return f32(distance * (f64(from.right) - from.left) / width + from.left);
  };
  const auto mapY = [&](f64 distance) {
    return f32(distance * (f64(from.bottom) - from.top) / height + from.top);
  };
  FloatRect source = {mapX(x[0]), mapY(y[0]), mapX(x[1]), mapY(y[1])};
  // Of a picture that is enlarged beyond all measure, a point is left.
  if (x[0] < x[1] && source.left == source.right) source.left = std::nextafter(source.left, -1.0f);
  if (y[0] < y[1] && source.top == source.bottom) source.top = std::nextafter(source.top, -1.0f);
  return source;
}

PicturePlace PicturePlace::OnPlanes(const SurfaceBase& fromPlane,
                                    const SurfaceBase& toPlane) const {
  PicturePlace place = {fromPlane.ScaleRectToSurface(from), toPlane.ScaleRectToSurface(to),
                        rotation};
  const FloatRect touched = toPlane.GetTouchedRect(to);
  if (touched == place.to) return place;
  place.from =
      Intersect(place.GetSource(touched), FloatRect::FromSize(fromPlane.width, fromPlane.height));
  place.to = touched;
  return place;
}

bool PicturePlace::ClipTo(const FloatRect& window) {
  const FloatRect seen = Intersect(to, window);
  if (IsEmpty(seen)) return false;
  if (seen == to) return true;
  from = GetSource(seen);
  to = seen;
  return true;
}

bool PicturePlace::ClipToPictures(const FloatRect& fromPicture, const FloatRect& toPicture) {
  if (IsEmpty(from)) return false;
  if (Intersect(from, fromPicture) != from) {
    PicturePlace back = {to, from, (360 - rotation) % 360};
    if (!back.ClipTo(fromPicture)) return false;
    from = back.to;
    to = back.from;
  }
  // What is left may be less than a pixel.
  return ClipTo(toPicture) && std::floor(to.left) < std::floor(to.right) &&
         std::floor(to.top) < std::floor(to.bottom);
}

}  // namespace roz
