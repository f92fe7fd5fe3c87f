#include "vp/enhance/denoise_strength_estimator.h"

#include "core/first_form.h"

namespace roz {

void DenoiseStrengthEstimator::ReleaseResources(VideoDevice*) { ROZ_FIRST_FORM(); }

Result DenoiseStrengthEstimator::GetDenoiseStrength(VideoDevice*, f32&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

}  // namespace roz
