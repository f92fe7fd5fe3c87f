#pragma once

#include "platform/types.h"

namespace roz {

// What an H.264 level allows, in macroblocks.
struct H264LevelLimits {
  u32 level = 0;          // ten times the level's number
  u32 maxFrameSize = 0;   // of a picture
  u32 maxBufferSize = 0;  // of all decoded pictures
};

// All zero for an unknown level.
const H264LevelLimits& GetH264LevelLimits(u32 level);

}  // namespace roz
