#pragma once

#include "core/first_form.h"
#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

struct StabilizationParams;

// Measures how the camera moves, for stabilisation and for noise removal.
class MotionStatisticsFilter : public RootObject {
 public:
  void ReleaseResources(VideoDevice*) { ROZ_FIRST_FORM(); }
  Result Run(VideoDevice*, VideoResource* picture, StabilizationParams&, bool reset) {
    ROZ_FIRST_FORM();
    return kResultFailed;
  }
};

}  // namespace roz
