#pragma once

#include "core/device/engine_kind.h"
#include "core/forward.h"
#include "core/os/os_mutex.h"
#include "core/root_object.h"

namespace roz {

// Ids under which uses of an engine are known to the host. The decoder has its own, the encoders of
// the first kind share theirs; other engines have none.
class EngineUseIds : public RootObject {
 public:
  explicit EngineUseIds(VideoDevice* device) : device_(device) {}

  bool IsKindSupported(EngineKind kind) const;
  u32 FindFree(EngineKind kind);  // an id that is not in use; SetState claims it
  void SetState(u32 id, bool inUse, EngineKind kind);

 private:
  static constexpr u32 kIdCount = 64;

  u32* GetIds(EngineKind kind);  // null: none for this kind

  VideoDevice* const device_;
  OsMutex mutex_;
  u32 lastId_ = 0;
  u32 decoderIds_[kIdCount] = {}, encoderIds_[kIdCount] = {};  // in use; 0 is a free place
};

}  // namespace roz
