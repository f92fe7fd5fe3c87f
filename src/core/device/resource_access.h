#pragma once

#include "core/device/engine_kind.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

struct ResourceAccessEntry {
  VideoResource* resource = nullptr;
  u32 arraySlice = 0;
  bool read = false;  // only read by the work
};

class ResourceAccess : public RootObject {
 public:
  virtual Result BeginAccess(VideoDevice*, EngineKind, const ResourceAccessEntry* entries,
                             u32 count) = 0;
  virtual Result EndAccess(VideoDevice*, EngineKind, const ResourceAccessEntry* entries,
                           u32 count) = 0;
};

}  // namespace roz
