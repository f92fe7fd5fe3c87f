#include "vp/compose/kernels/layer_geometry.h"

#include "vp/compose/compose_rects.h"

namespace roz {

LayerRotation::LayerRotation(u32 degrees) {
  switch (degrees) {
    case 90:
      sine = -1;
      cosine = 0;
      startsBelow = true;
      break;
    case 180:
      cosine = -1;
      startsRight = startsBelow = true;
      break;
    case 270:
      sine = 1;
      cosine = 0;
      startsRight = true;
      break;
    default:
      break;
  }
}

LayerGeometry::LayerGeometry(const FloatRect& from, const TruncatedSize& to, u32 width, u32 height,
                             u32 rotation)
    : turn(rotation),
      across(IsOnSide(rotation) ? to.height : to.width),
      down(IsOnSide(rotation) ? to.width : to.height),
      x(from.left, from.right - from.left, across, width),
      y(from.top, from.bottom - from.top, down, height),
      offset{x.start + (turn.startsRight ? x.step * f32(across - 1) : 0),
             y.start + (turn.startsBelow ? y.step * f32(down - 1) : 0)} {}

}  // namespace roz
