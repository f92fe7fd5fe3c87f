#pragma once

#include "core/float_rect.h"
#include "core/forward.h"
#include "vp/steps/kernel_geometry.h"

namespace roz {

// How a kernel walks over a turned picture: for one pixel of the output to the right and downwards
// it goes by the step of each axis times cosine and -sine, and sine and cosine.
struct LayerRotation {
  explicit LayerRotation(u32 degrees);

  i32 sine = 0, cosine = 1;
  bool startsRight = false, startsBelow = false;  // where the output's first pixel lies
};

// Where a kernel samples a layer, with the whole picture as 1.
struct LayerGeometry {
  // `width` and `height` are those of the layer's picture in pixels.
  LayerGeometry(const FloatRect& from, const TruncatedSize& to, u32 width, u32 height,
                u32 rotation);

  LayerRotation turn;
  i32 across, down;  // pixels of the output, as the layer lies
  SamplingSteps x, y;
  FloatPoint offset;  // of the output's first pixel
};

}  // namespace roz
