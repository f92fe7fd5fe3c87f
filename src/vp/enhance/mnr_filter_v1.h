#pragma once

#include "core/resource/work_surface.h"

namespace roz {

// Takes out mosquito noise: finds it in blocks of four by four pixels, and smooths these.
class MnrFilterV1 : public RootObject {
 public:
  void ReleaseResources(VideoDevice*);
  Result Process(VideoDevice*, VideoResource* to, VideoResource* from);

 private:
  Result Prepare(VideoDevice*, const VideoResource& to);

  u32 blocksAcross_ = 0, blocksDown_ = 0;
  WorkSurface found_[2], state_, blurred_[2];  // by block
  WorkSurface blocks_, smoothedBlocks_;
  WorkSurface noise_, sigmoid_;  // tables
  bool isReady_ = false;
};

}  // namespace roz
