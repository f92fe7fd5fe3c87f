#pragma once

#include "core/first_form.h"
#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Sharpens an enlarged picture in place.
class MultiScaleDetailFilter : public RootObject {
 public:
  void ReleaseResources(VideoDevice*) { ROZ_FIRST_FORM(); }
  Result Run(VideoDevice*, VideoResource* picture, f32 scale, u32 range) {
    ROZ_FIRST_FORM();
    return kResultFailed;
  }
};

}  // namespace roz
