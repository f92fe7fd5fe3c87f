#pragma once

#include "core/first_form.h"
#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Moves chroma back to the edges of luma.
class ChromaCorrectorFilter : public RootObject {
 public:
  void ReleaseResources(VideoDevice*) { ROZ_FIRST_FORM(); }
  Result Execute(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect&) {
    ROZ_FIRST_FORM();
    return kResultFailed;
  }
};

}  // namespace roz
