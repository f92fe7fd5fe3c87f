#pragma once

#include "core/first_form.h"
#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

struct StabilizationParams;

// Takes out the shaking of a camera.
class CameraShakeFilter : public RootObject {
 public:
  void ReleaseResources(VideoDevice*) { ROZ_FIRST_FORM(); }
  Result Run(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect&,
             StabilizationParams&, const StreamDesc&) {
    ROZ_FIRST_FORM();
    return kResultFailed;
  }
};

}  // namespace roz
