/*
 * Declares the calls of a colour enhancement that holds no surfaces. Run returns kResultFailed, so
 * a caller can't count on the output having been written.
 */
#pragma once

#include "core/first_form.h"
#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Makes colours more vivid, and skin natural.
class LegacyColorEnhance : public RootObject {
 public:
  void ReleaseResources(VideoDevice*) { ROZ_FIRST_FORM(); }
  Result Run(VideoDevice*, VideoResource* to, VideoResource* from, VideoResource* luma,
             const FloatRect&, FloatPoint) {
    ROZ_FIRST_FORM();
    return kResultFailed;
  }
};

}  // namespace roz
