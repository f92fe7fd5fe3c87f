#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Tells the kernel driver where the planes of a surface lie that it may show by itself.
class SurfaceNotifier : public RootObject {
 public:
  virtual Result NotifySurface(VideoDevice*, VideoResource*, u32 value);
};

// The host's code of a swizzle mode: the same number below 32, else 0.
u32 TranslateCode(u32 code);

}  // namespace roz
