#pragma once

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"
#include "gpu/surfaces/surface_format.h"

// Small draws that several parts of the library share. Rectangles are in pixels of their surface.
namespace roz {

// Fills a rectangle; bits 0 to 7 of the colour are the first channel of the format.
Result SharedShaderPassA(VideoDevice*, SurfaceBase*, const FloatRect&, SurfaceFormat, u32 color);

// Weaves two fields into a frame. `fromRect` counts rows of the frame.
Result SharedShaderPassB(VideoDevice*, SurfaceBase* frame, SurfaceBase* first, SurfaceBase* second,
                         const FloatRect& toRect, const FloatRect& fromRect);

// Sharpens a picture of four-byte pixels by its neighbours.
class SinglePassShader : public RootObject {
 public:
  Result Render(VideoDevice*, SurfaceBase* to, SurfaceBase* from, const FloatRect&, FloatPoint,
                f32 strength);
};

}  // namespace roz
