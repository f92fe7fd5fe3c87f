#pragma once

#include <atomic>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Measures how fast decoded frames arrive, and sorts the stream into slow and fast ones. Two states
// are settled, two are on the way from one to the other.
class DecodeTimingStats : public RootObject {
 public:
  DecodeTimingStats();

  void Update(VideoDevice*);  // by the decoder, once a frame
  f32 ComputeFps() const;     // over the last 30 frames

  enum RateState : u32 { kFast = 0, kRising = 1, kSlow = 2, kFalling = 3 };
  u32 rateState = kFast;

  std::atomic<u32> decoderCount = 0;  // that are open; without one, no rate is known

 private:
  static constexpr u32 kFrames = 30;

  void UpdateState(f32 framesPerSecond, f32 lastInterval);

  f32 seconds_[kFrames];  // between frames
  u32 next_ = 0, frameCount_ = 0, settling_ = 0;
  u64 lastTime_;
};

u32 GetStreamFrameRateEstimate(const DecodeTimingStats&, VideoDevice*);  // frames per second

}  // namespace roz
