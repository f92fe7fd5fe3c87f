#pragma once

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

class AFSCore {
 public:
  // The level at which a small reference stream could be composed.
  static i32 ProbeCompositionLevel(VideoDevice*);
};

}  // namespace roz
