#pragma once

#include "platform/types.h"

namespace roz {

// Of a stream or of the display, as the composer and the tone mapper read it.
struct HdrMetadataRecord {
  f32 primaries[6] = {}, whitePoint[2] = {};  // x and y of red, green, blue, white
  f32 maxLuminance = 0, minLuminance = 0;     // cd/m2
  u16 contentLight = 0, frameLight = 0;
  void* update = nullptr;  // null for streams
};
static_assert(sizeof(HdrMetadataRecord) == 48);

}  // namespace roz
