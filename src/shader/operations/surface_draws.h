#pragma once

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"
#include "gpu/surfaces/surface_format.h"

// Small draws that several parts of the library share. Rectangles are in pixels of their surface.
namespace roz {

// Fills a rectangle; bits 0 to 7 of the colour are the first channel of the format.
Result FillRect(VideoDevice*, SurfaceBase*, const FloatRect&, SurfaceFormat, u32 color);

// Weaves two fields into a frame. `fromRect` counts rows of the frame.
Result WeaveFields(VideoDevice*, SurfaceBase* frame, SurfaceBase* first, SurfaceBase* second,
                   const FloatRect& toRect, const FloatRect& fromRect);

// Combines two pictures by the weights of a program; each is read from a point of its own.
Result BlendByWeights(VideoDevice*, SurfaceBase* to, SurfaceBase* first, SurfaceBase* second,
                      const FloatRect& toRect, FloatPoint firstFrom, FloatPoint secondFrom,
                      const f32 (&weights)[4]);

// Sharpens a picture of four-byte pixels by its neighbours.
Result SharpenByNeighbours(VideoDevice*, SurfaceBase* to, SurfaceBase* from, const FloatRect&,
                           FloatPoint, f32 strength);

}  // namespace roz
