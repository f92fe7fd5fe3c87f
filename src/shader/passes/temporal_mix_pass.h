#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Mixes a picture with the ones before it.
class TemporalMixPass : public RootObject {
 public:
  Result Run(VideoDevice*, VideoResource* picture);
  void Reset();
};

}  // namespace roz
