#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

class LegacyDetailEnhance : public RootObject {
 public:
  void ReleaseResources(VideoDevice*);
};

}  // namespace roz
