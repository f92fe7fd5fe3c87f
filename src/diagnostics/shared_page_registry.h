#pragma once

#include "core/device/engine_kind.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

struct LevelRow {
  u32 values[4] = {};
};

// Levels that encoders ask of the kernel driver.
class SharedPageRegistry : public RootObject {
 public:
  LevelRow levels[6];
  Result Refresh(VideoDevice*);
  u32 GetEncoderClock(VideoDevice*);
  Result Register(VideoDevice*, u32 level, EngineKind, u32* index, u32* pageAddress,
                  u32* pageHandle);
  Result Unregister(VideoDevice*, u32 index, u32 pageAddress, u32 pageHandle);
  Result SetLevel(VideoDevice*, u32 index, u32 level);
  Result Rebind(VideoDevice*, u32 heap);
  bool IsHeapInUse(VideoDevice*, u32 heap) const;  // Rebind would have something to ask for
};

}  // namespace roz
