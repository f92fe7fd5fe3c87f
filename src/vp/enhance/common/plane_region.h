#pragma once

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// A part of a plane that is filtered into another plane. Filters work on whole blocks of four by
// four; what is left at the edges is copied.
struct PlaneRegion {
  // The rectangle and the point are in pixels of the two pictures.
  PlaneRegion(const SurfaceBase& to, const SurfaceBase& from, const FloatRect&, FloatPoint);

  bool IsEmpty() const { return inner.right <= inner.left || inner.bottom <= inner.top; }

  FloatRect rect;      // of the source plane
  FloatRect inner;     // the whole blocks in it
  FloatPoint to;       // where the rectangle begins in the target
  i32 byteOffset = 0;  // from a place in the source to the same one in the target, by its pitch
};

Result CopyBorderStrips(VideoDevice*, SurfaceBase* to, SurfaceBase* from, const PlaneRegion&);

}  // namespace roz
