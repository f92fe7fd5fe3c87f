#include "vp/enhance/denoise_estimator_holder.h"

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/make.h"
#include "gpu/family/gpu.h"
#include "vp/enhance/denoise_strength_estimator.h"

namespace roz {

DenoiseEstimatorHolder::DenoiseEstimatorHolder() = default;

DenoiseEstimatorHolder::~DenoiseEstimatorHolder() {
  if (object_ != nullptr) ROZ_LOG(kLogVideoProcess);  // its resources are still there
}

DenoiseStrengthEstimator* DenoiseEstimatorHolder::Get(VideoDevice* device) {
  const bool hasShaders = !device->shell->gpu->hasOnlyKernels;
  if (object_ == nullptr && hasShaders) object_ = Make<DenoiseStrengthEstimator>();
  if (object_ == nullptr) ROZ_LOG(kLogPictureAnalysis);
  return object_.get();
}

void DenoiseEstimatorHolder::Release(VideoDevice* device) {
  if (device == nullptr) {
    ROZ_LOG(kLogVideoProcess);
    return;
  }
  if (object_ != nullptr) object_->ReleaseResources(device);
  object_.reset();
}

}  // namespace roz
