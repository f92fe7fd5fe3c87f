#pragma once

#include "core/first_form.h"
#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Sharpens luma and takes out the noise around edges.
class LegacyDetailEnhance : public RootObject {
 public:
  void ReleaseResources(VideoDevice*) { ROZ_FIRST_FORM(); }
  Result Run(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect&, FloatPoint) {
    ROZ_FIRST_FORM();
    return kResultFailed;
  }
};

}  // namespace roz
