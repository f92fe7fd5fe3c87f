#pragma once

#include "core/float_rect.h"
#include "core/forward.h"
#include "vp/compose/protocol.h"

// Rectangles between a picture as its viewer sees it and a surface in which it lies turned, by 0,
// 90, 180 or 270 degrees clockwise. Any other rotation counts as 0.
namespace roz {

inline bool IsOnSide(u32 rotation) { return rotation == 90 || rotation == 270; }

FloatRect ToFloatRect(const PcomRect&);
PcomRect TruncateRect(const FloatRect&);

FloatRect RotateRect(const FloatRect&, const VideoResource& surface, u32 rotation);
// The same with the whole surface as 1.
FloatRect NormalizeRotatedRect(const FloatRect&, const VideoResource& surface, u32 rotation);

FloatRect ClampRectToSurface(const FloatRect&, const VideoResource& surface);
FloatRect ClampRectToRotatedSurface(const FloatRect&, const VideoResource& surface, u32 rotation);
PcomRect ClampIntRectToRect(const PcomRect&, const FloatRect& bounds);

}  // namespace roz
