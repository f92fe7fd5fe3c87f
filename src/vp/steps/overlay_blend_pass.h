#pragma once

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Copies a video picture of the NV12 family to one of NV12, with an AYUV overlay on it.
class OverlayBlendPass : public RootObject {
 public:
  struct Rects {
    FloatRect from, to, overlayFrom, overlayTo;
  };
  Result Run(VideoDevice*, VideoResource* from, VideoResource* to, VideoResource* overlay,
             const Rects&);
};

}  // namespace roz
