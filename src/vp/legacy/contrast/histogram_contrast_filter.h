/*
 * Declares a contrast filter that takes the measured picture apart from the one it reads. It holds
 * no state, and Run returns kResultFailed, so callers must handle that result.
 */
#pragma once

#include "core/first_form.h"
#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// The same on the earliest family.
class HistogramContrastFilter : public RootObject {
 public:
  void ReleaseResources(VideoDevice*) { ROZ_FIRST_FORM(); }
  Result Run(VideoDevice*, VideoResource* to, VideoResource* measured, VideoResource* from,
             const FloatRect& fromRect, const FloatRect& measuredRect, FloatPoint, bool contrast,
             bool gamma, f32 strength) {
    ROZ_FIRST_FORM();
    return kResultFailed;
  }
};

}  // namespace roz
