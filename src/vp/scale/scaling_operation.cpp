#include "vp/scale/scaling_operation.h"

#include "core/first_form.h"
#include "core/root_object.h"

namespace roz {

void ScalingOperation::ReleaseResources(VideoDevice*) { ROZ_FIRST_FORM(); }

Result ScalingOperation::SelectScaler(VideoDevice*, VideoResource* to, VideoResource* from,
                                      const FloatRect& toRect, const FloatRect& fromRect,
                                      u32 filter) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result ScalingOperation::ScaleToRgb(VideoDevice*, VideoResource* to, VideoResource* from,
                                    const FloatRect& toRect, const FloatRect& fromRect,
                                    const ColorConversionMatrix* orNull, u32 extra, u32 filter) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result ScalingOperation::ScaleRgb(VideoDevice*, VideoResource* to, VideoResource* from,
                                  const FloatRect* toRect, const FloatRect& fromRect) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

}  // namespace roz
