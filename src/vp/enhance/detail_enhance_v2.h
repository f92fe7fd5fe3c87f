#pragma once

#include "core/first_form.h"
#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Brings out details by the range around them.
class DetailEnhanceV2 : public RootObject {
 public:
  void ReleaseResources(VideoDevice*) { ROZ_FIRST_FORM(); }
  Result Process(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect& toRect,
                 const FloatRect& fromRect) {
    ROZ_FIRST_FORM();
    return kResultFailed;
  }
};

}  // namespace roz
