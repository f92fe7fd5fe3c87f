#pragma once

#include "core/first_form.h"
#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Takes out blocks, mosquito noise and false contours, as much as a picture needs.
class HaContainer : public RootObject {
 public:
  void ReleaseResources(VideoDevice*) { ROZ_FIRST_FORM(); }
  Result Analyze(VideoDevice*, VideoResource* picture, const FloatRect&, FloatPoint, bool blocks,
                 bool mosquitoNoise, bool falseContours) {
    ROZ_FIRST_FORM();
    return kResultFailed;
  }
  Result Render(VideoDevice*, VideoResource* toLuma, VideoResource* toChroma,
                VideoResource* fromLuma, VideoResource* fromChroma, const FloatRect&, FloatPoint) {
    ROZ_FIRST_FORM();
    return kResultFailed;
  }
};

}  // namespace roz
