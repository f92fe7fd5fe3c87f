#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Writes a text into a picture, for developers who want to see what became of it. Does nothing
// unless a setting asks for it. The place is the upper left pixel; colours are B, G, R and X from
// the highest byte on, or luma in the lowest one.
Result DrawDebugText(VideoDevice*, VideoResource* target, const char* text, i32 x, i32 y,
                     u32 foreground, u32 background);
Result DrawDebugTextYuv(VideoDevice*, SurfaceBase* luma, const char* text, i32 x, i32 y,
                        u32 foreground, u32 background);

}  // namespace roz
