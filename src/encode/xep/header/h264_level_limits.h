#pragma once

#include "platform/types.h"

namespace roz {

// What an H.264 level allows; sizes are in macroblocks.
struct H264LevelLimits {
  u32 level = 0;           // ten times the level's number
  u32 maxFrameSize = 0;    // of a picture
  u32 maxBufferSize = 0;   // of all decoded pictures
  u32 maxBitRate = 0;      // 0: not known; the same for the next
  u32 maxCodedBuffer = 0;  // bits
};

// All zero for an unknown level.
const H264LevelLimits& GetH264LevelLimits(u32 level);

// The lowest level with room for so many decoded pictures of a size, or 51.
u32 FindH264Level(u32 frameSize, u32 frameCount);

}  // namespace roz
