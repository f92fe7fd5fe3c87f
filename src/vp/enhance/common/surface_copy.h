#pragma once

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// A whole picture onto another one: by a kernel where both are alike, else by a blit.
Result CopySurface(VideoDevice*, VideoResource* from, VideoResource* to);

// A part of a picture to a point of another one.
Result CopySurfaceRegion(VideoDevice*, VideoResource* from, VideoResource* to, const FloatRect&,
                         FloatPoint);

}  // namespace roz
