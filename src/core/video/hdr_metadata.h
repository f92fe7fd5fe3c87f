#pragma once

#include "platform/types.h"

namespace roz {

struct HdrMetadataRecord {
  f32 primaries[6] = {}, whitePoint[2] = {}, maxLuminance = 0, minLuminance = 0;
  u16 contentLight = 0, frameLight = 0;
  void* update = nullptr;
};  // 48 bytes

struct HdrColorDescription {
  bool applies = false;
  u32 colorSpace = 0, range = 0, transfer = 0;
};

}  // namespace roz
