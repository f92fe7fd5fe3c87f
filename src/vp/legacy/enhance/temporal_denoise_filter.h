#pragma once

#include "core/first_form.h"
#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

struct StabilizationParams;

// Takes out noise by following the motion of the picture.
class TemporalDenoiseFilter : public RootObject {
 public:
  void ReleaseResources(VideoDevice*) { ROZ_FIRST_FORM(); }
  void UpdateEnable(VideoDevice*) { ROZ_FIRST_FORM(); }
  Result Run(VideoDevice*, FactoryObjectHolder& estimators, VideoResource* to, VideoResource* from,
             const StabilizationParams&) {
    ROZ_FIRST_FORM();
    return kResultFailed;
  }
};

}  // namespace roz
