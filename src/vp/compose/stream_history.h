#pragma once

#include "core/forward.h"
#include "core/root_object.h"
#include "platform/types.h"

namespace roz {

// When and how a frame of a video is shown; times in 100 ns.
struct PcomFrameTiming {
  i64 start = 0, end = 0;
  bool isInterlaced = false, isOddField = false;
  u32 cadenceCode = 0;
  f32 rateConversionStrength = 0;
};

// The last frames of one video, and the processor that deinterlaces them.
class PcomStreamHistory : public RootObject {
 public:
  explicit PcomStreamHistory(u32 deinterlacingMode) : deinterlacingMode_(deinterlacingMode) {}
  void Release(VideoDevice*);  // before it is deleted

  // One frame, processed into a picture of the composer.
  Result PcomTraceBlt(VideoDevice*, VideoResource* from, VideoResource* to, const PcomFrameTiming&);
  void Reset() { isReset_ = true; }  // forgets what it has with the next new frame

 private:
  const u32 deinterlacingMode_;  // 2 to 5
  bool isReset_ = false;
};

}  // namespace roz
