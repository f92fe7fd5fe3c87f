#include "shader/engine/shader_constants.h"

#include <cmath>

#include "core/float_rect.h"

namespace roz {

namespace {

struct Corners {
  FloatPoint points[4];
};

Corners GetCorners(const FloatRect& rect) {
  return {{{rect.left, rect.top},
           {rect.right, rect.top},
           {rect.right, rect.bottom},
           {rect.left, rect.bottom}}};
}

}  // namespace

void BuildQuad(const FloatRect* texture, const FloatRect& position, IndexedEntry out[4], u32 width,
               u32 height, u32 rotation) {
  const Corners corners = GetCorners(position);
  for (u32 i = 0; i < 4; ++i) {
    out[i].index = i;
    out[i].f[0] = std::floor(corners.points[i].x);
    out[i].f[1] = std::floor(corners.points[i].y);
  }
  if (texture == nullptr || rotation % 90 != 0 || rotation >= 360) return;

  const Corners texels = GetCorners(*texture);
  for (u32 i = 0; i < 4; ++i) {
    const FloatPoint& texel = texels.points[(i + 4 - rotation / 90) % 4];
    out[i].f[2] = texel.x / f32(width);
    out[i].f[3] = texel.y / f32(height);
  }
}

}  // namespace roz
