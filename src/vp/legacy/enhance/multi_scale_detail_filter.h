#pragma once

#include "vp/enhance/common/shader_pass.h"

namespace roz {

// Sharpens the luma of an enlarged picture in place, at up to three scales one after the other. The
// GPU keeps words and bytes for each sample from scale to scale.
class MultiScaleDetailFilter : public RootObject {
 public:
  MultiScaleDetailFilter();

  void ReleaseResources(VideoDevice*);

  // `scale` is by how much the picture was enlarged, `range` the nominal range of its samples.
  Result Run(VideoDevice*, VideoResource* picture, f32 scale, u32 range);

 private:
  static constexpr i32 kLevels = 3;
  struct Level {
    f32 strength = 0, factor = 0, limit = 0;
  };
  struct Buffers {
    WorkSurface words, bytesA, bytesB;
  };
  struct Range {
    f32 low, high;
  };

  void ReadSettings(const VideoDevice&, const VideoResource& picture, f32 scale);
  Result Prepare(VideoDevice*, const VideoResource& picture, const SurfaceBase& luma);
  Result RunLevels(VideoDevice*, SurfaceBase* luma);
  Result Finish(VideoDevice*, SurfaceBase* luma, const Range&);
  Result Compare(VideoDevice*, VideoResource* picture, const Range&);

  i32 levelCount_ = kLevels;
  Level levels_[kLevels];
  i32 comparison_ = 0;  // how the picture is shown with and without the filter; 0: only with it

  ShaderPass passes_[kLevels], lastPass_;
  Buffers buffers_[kLevels - 1];
  WorkSurface output_, compared_;
};

}  // namespace roz
