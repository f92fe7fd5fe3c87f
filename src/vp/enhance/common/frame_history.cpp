#include "vp/enhance/common/frame_history.h"

#include <algorithm>

namespace roz {

Result FrameHistory::Push(VideoDevice* device, const VideoResource& like, bool store) {
  if (store) {
    const Result result = ring_.EnsureSurfaces(device, like);
    if (result != kResultOk) return result;
  }
  frame_ = (frame_ + 1) % kFrames;
  frameCount_ = std::min(frameCount_ + 1, kFrames);
  repeats_[frame_] = !store;
  return kResultOk;
}

VideoResource* FrameHistory::GetFrameSurface(i32 offset) const {
  if (offset > 0) return nullptr;
  const u32 age = u32(-offset), count = ring_.GetCount();
  u32 picture = count;  // since then
  if (age < frameCount_) {
    picture = 0;
    for (u32 i = 0; i < age; ++i) picture += !repeats_[(frame_ + kFrames - i) % kFrames];
  }
  return count != 0 ? ring_.GetAt(-i32(std::min(picture, count - 1))) : nullptr;
}

void FrameHistory::Reset() {
  ring_.Reset();
  frame_ = kFrames - 1;
  frameCount_ = 0;
}

void FrameHistory::ReleaseSurfaces() {
  ring_.ReleaseSurfaces();
  Reset();
}

}  // namespace roz
