#include "vp/enhance/motion/frc_base.h"

#include <algorithm>

#include "vp/enhance/common/surface_copy.h"

namespace roz {

Result FrcBase::Frame::Copy(VideoResource* picture) const {
  if (picture == nullptr) return kResultFailed;
  return CopySurfaceRegion(device, picture, to, region, {region.left, region.top});
}

Result FrcBase::Render(VideoDevice* device, FrameHistory* history, VideoResource* to,
                       VideoResource* from, const FloatRect& region, u32 cadence, u32 phase,
                       f32 strength) {
  if (device == nullptr || history == nullptr || to == nullptr || from == nullptr) {
    return kResultFailed;
  }
  const Frame frame = {device, *history, to, from, region, {cadence, phase}, strength};
  return isEnabled_ ? Interpolate(frame) : frame.Copy(from);
}

// The frames that it knew may be gone from the history by then.
void FrcBase::SetEnabled(bool on) {
  if (on && !isEnabled_) Reset();
  isEnabled_ = on;
}

FrcBase::Thresholds FrcBase::GetThresholds(u32 width, u32 fallbackStrength) {
  constexpr i32 kSmall = 1280, kLarge = 1920, kStep = 640;
  const i32 clamped = std::clamp(i32(std::min(width, 1u << 20)), kSmall, kLarge);
  return {200 + 56 * (clamped - kSmall) / kStep,
          10 * (50 - i32(fallbackStrength)) / 100 + 24 + 8 * (clamped - kSmall) / kStep};
}

}  // namespace roz
