#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

class SurfaceNotifier : public RootObject {
 public:
  virtual Result NotifySurface(VideoDevice*, VideoResource*, u32 value);
};

u32 TranslateCode(u32 code);

}  // namespace roz
