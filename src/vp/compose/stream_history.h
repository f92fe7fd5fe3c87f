#pragma once

#include <cmath>
#include <memory>
#include <vector>

#include "core/forward.h"
#include "core/resource/kept_resource.h"
#include "core/resource/work_surface.h"
#include "core/video/descriptors.h"

namespace roz {

// When and how a frame of a video is shown; times in 100 ns.
struct PcomFrameTiming {
  f32 shownBottom = INFINITY;  // as in SampleDesc
  i64 start = 0, end = 0;
  bool isInterlaced = false, isOddField = false;
  u32 cadenceCode = 0;
  f32 rateConversionStrength = 0;
};

// The last frames of one video, and the processor that deinterlaces them.
class PcomStreamHistory : public RootObject {
 public:
  explicit PcomStreamHistory(u32 deinterlacingMode);
  ~PcomStreamHistory() override;
  void Release(VideoDevice*);  // before it is deleted

  // Tells the capability manager of the video, which decides by that what is done to it.
  void Describe(VideoDevice*, VideoResource* from, bool isInterlaced);
  // One frame, processed into a picture of the composer.
  Result PcomTraceBlt(VideoDevice*, VideoResource* from, VideoResource* to, const PcomFrameTiming&);
  void Skip(VideoDevice*);   // a frame that isn't processed: what filters remember is old then
  void Reset(VideoDevice*);  // the same, and the next new frame begins without the kept ones

 private:
  struct Frame {
    WorkSurface copy;
    SampleDesc sample;
  };

  Result StoreFrame(VideoDevice*, VideoResource* from, const SampleDesc&);
  Result CreateProcess(VideoDevice*, const VideoResource& from,
                       std::unique_ptr<VideoProcessor>* process);

  const u32 deinterlacingMode_;  // 2 to 5
  bool isReset_ = false;
  std::unique_ptr<VideoProcessor> process_, comparison_;  // the latter for demonstrations

  std::vector<std::unique_ptr<Frame>> frames_;  // the oldest one first
  u32 capacity_ = 0;
  u32 newCount_ = 0;  // frames since the last one that wasn't kept; only these may be references
  i64 lastStart_ = -1, lastEnd_ = -1;
  KeptResource lastSurface_;
  bool wasOddField_ = false;
};

}  // namespace roz
