#pragma once

#include "core/video/color_space.h"
#include "shader/operations/shader_pass.h"

namespace roz {

// Sharpens an enlarged picture in NV12 in place. Up to three levels look for ever coarser details;
// a last pass adds what they found.
class MultiScaleDetailFilter : public RootObject {
 public:
  MultiScaleDetailFilter();

  void ReleaseResources(VideoDevice*);

  // `scale`: how much larger the picture is than its source.
  Result Run(VideoDevice*, VideoResource* picture, f32 scale, ColorRange range);

 private:
  static constexpr u32 kLevels = 3;

  struct Buffers {
    WorkSurface words, bytes[2];  // of one level, for the next one
  };

  Result CreateResources(VideoDevice*, const VideoResource& picture);
  Result RunLevel(VideoDevice*, SurfaceBase* luma, u32 level);
  Result RenderResult(VideoDevice*, SurfaceBase* to, ColorRange range);
  Result Compare(VideoDevice*, VideoResource* picture, ColorRange range);

  i32 levelCount_ = kLevels;
  struct Constants {
    f32 strength, factor, limit;
  } constants_[kLevels] = {};
  i32 comparison_ = 0;  // 0: none; else how the result is shown beside the picture

  ShaderPass levelPasses_[kLevels], lastPass_;
  u32 capacity_ = 0;  // samples
  WorkSurface output_;
  Buffers buffers_[kLevels - 1];
  WorkSurface comparedPicture_;
};

}  // namespace roz
