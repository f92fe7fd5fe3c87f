#pragma once

#include <bitset>

#include "vp/enhance/common/surface_ring.h"

namespace roz {

// The pictures of the last frames, where a frame may show the one before it again.
class FrameHistory {
 public:
  // A new frame. With `store` there is room for its picture, which the caller fills.
  Result Push(VideoDevice*, const VideoResource& like, bool store);

  // Pictures from the newest one on: 0, -1, ...
  VideoResource* GetSurface(i32 offset) const { return ring_.GetAt(offset); }
  // What the frame at this offset showed; of an older one than are known, the oldest.
  VideoResource* GetFrameSurface(i32 offset) const;
  u32 GetCount() const { return ring_.GetCount(); }

  void Reset();
  void ReleaseSurfaces();

 private:
  static constexpr u32 kFrames = 256;

  SurfaceRing ring_{6};
  std::bitset<kFrames> repeats_;  // by frame: no picture of its own
  u32 frame_ = kFrames - 1, frameCount_ = 0;
};

}  // namespace roz
