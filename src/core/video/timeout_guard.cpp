#include "core/video/timeout_guard.h"

#include "capability/featurestate/feature_state.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "vp/passes/temporal_mix_pass.h"

namespace roz {

TimeoutGuard::~TimeoutGuard() {
  if (pass_ != nullptr) ROZ_LOG(kLogTimeoutGuard);
}

Result TimeoutGuard::Run(VideoDevice* device, VideoResource* picture) {
  const Result result = pass_ != nullptr ? kResultOk : Initialize(device);
  const FeatureState* const choices = device->shell->featureState.get();
  const f32 strength = choices != nullptr ? choices->GetFrameRateConversionStrength() : 0;
  if (pass_ == nullptr || !isActive_ || strength <= 0 || result != kResultOk) return result;
  return Tick() ? pass_->Run(device, picture) : kResultOk;
}

void TimeoutGuard::Reset() {
  counter_ = 0;
  if (pass_ != nullptr) pass_->Reset();
}

}  // namespace roz
