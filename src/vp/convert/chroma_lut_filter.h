#pragma once

#include "core/first_form.h"
#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Changes colours by a table.
class ChromaLutFilter : public RootObject {
 public:
  void ReleaseResources(VideoDevice*) { ROZ_FIRST_FORM(); }
  Result Execute(VideoDevice*, VideoResource* to, VideoResource* from, VideoResource* luma,
                 const FloatRect&, FloatPoint) {
    ROZ_FIRST_FORM();
    return kResultFailed;
  }
};

}  // namespace roz
