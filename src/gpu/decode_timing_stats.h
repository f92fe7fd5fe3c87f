#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Rate of decoded frames.
class DecodeTimingStats : public RootObject {
 public:
  DecodeTimingStats();
  void Update(VideoDevice*);
  u32 rateState = 0;
};  // by the decoder, once a frame

u32 GetStreamFrameRateEstimate(const DecodeTimingStats&, VideoDevice*);  // frames per second

}  // namespace roz
