#include "d3d9/overlay/frame_interval_guard.h"

#include "core/device/video_device.h"
#include "core/make.h"
#include "platform/os.h"
#include "vp/passes/temporal_mix_pass.h"

namespace roz {

FrameIntervalGuard::FrameIntervalGuard() = default;

FrameIntervalGuard::~FrameIntervalGuard() = default;

void FrameIntervalGuard::ReleaseResources(VideoDevice* device) {
  if (mixPass_ != nullptr) mixPass_->ReleaseResources(device);
  mixPass_.reset();
  pass_ = nullptr;
}

Result FrameIntervalGuard::Initialize(VideoDevice* device) {
  mixPass_ = Make<TemporalMixPass>();
  pass_ = mixPass_.get();
  isActive_ = pass_ != nullptr;
  Reset();
  return isActive_ ? kResultOk : kResultFailed;
}

bool FrameIntervalGuard::Tick() {
  constexpr u32 kSteadyCount = 5, kLongestMs = 22;
  const u32 now = u32(os::GetTickMs());
  if (lastTickMs_ != 0) {
    const u32 interval = now - lastTickMs_;
    if (averageIntervalMs_ == 0) {
      averageIntervalMs_ = interval;
    } else if (counter_ < kSteadyCount) {
      averageIntervalMs_ = (counter_ * averageIntervalMs_ + interval) / (counter_ + 1);
    } else {
      averageIntervalMs_ = (interval + kSteadyCount * averageIntervalMs_) / (kSteadyCount + 1);
    }
  }
  lastTickMs_ = now;
  if (averageIntervalMs_ != 0 && averageIntervalMs_ <= kLongestMs) {
    return ++counter_ > kSteadyCount;
  }
  Reset();
  return false;
}

}  // namespace roz
