#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

class MultiStageShaderPass : public RootObject {
 public:
  void ReleaseResources(VideoDevice*);
  Result Run(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect& toRect,
             const FloatRect& fromRect, u32 rotation);
};

}  // namespace roz
