#pragma once

#include "platform/types.h"

namespace roz {

// Where a stream stands whose pictures are refreshed part by part, not by intra pictures.
struct IntraRefreshState {
  u32 mode = 0;       // 0 off, 1 once after each IDR picture, 2 again and again
  u32 period = 1;     // pictures of a cycle, 65,535 at most
  u32 idrPeriod = 0;  // pictures; 0: none
  u32 position = 0;   // of the picture in the IDR period
  u32 pictureCount = 0;

  bool isIdrRequested = false;
  bool isStopped = false;  // until the next IDR period
};

// The part of a picture that is refreshed: columns of the codec's blocks.
struct IntraRefreshWindow {
  u32 mode = 0;  // 0 none, 2 columns
  u32 start = 0, count = 0;
};

// In pixels; the width is a multiple of the block size, and 8,192 at most. May request an IDR
// picture, when a cycle ends in the middle of its period.
IntraRefreshWindow ComputeIntraRefreshWindow(IntraRefreshState& state, u32 width, u32 blockSize,
                                             bool deblocks);

}  // namespace roz
