#pragma once

#include "core/first_form.h"
#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Takes out mosquito noise while a picture is enlarged.
class MnrFilterV1 : public RootObject {
 public:
  void ReleaseResources(VideoDevice*) { ROZ_FIRST_FORM(); }
  Result Process(VideoDevice*, VideoResource* to, VideoResource* from) {
    ROZ_FIRST_FORM();
    return kResultFailed;
  }
};

}  // namespace roz
