#pragma once

#include "core/forward.h"

namespace roz {

// Writes onto the finished picture what the settings ask for: the rate of the frames, and what the
// processor was given.
void DrawBltTexts(VideoDevice*, const StreamDesc&, VideoResource* target);

}  // namespace roz
