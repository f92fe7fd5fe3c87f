#pragma once

#include "core/device/engine_kind.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Engine ids that the host knows.
class KindIdTable : public RootObject {
 public:
  explicit KindIdTable(VideoDevice*);
  bool IsKindSupported(EngineKind) const;
  u32 FindFree(EngineKind);
  void SetState(u32 id, bool inUse, EngineKind);
};

}  // namespace roz
