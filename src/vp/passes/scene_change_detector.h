#pragma once

#include "core/float_rect.h"
#include "shader/operations/shader_pass.h"

namespace roz {

// Measures how much a picture differs from the one before: histograms of luma in nine regions,
// which the GPU compares. The result stays there for other passes; the CPU can read it one picture
// late.
class SceneChangeDetector : public RootObject {
 public:
  SceneChangeDetector();

  void ReleaseResources(VideoDevice*);

  // The part of the next picture; none: all of it. Some callers want another comparison.
  Result Detect(VideoDevice*, VideoResource* picture, const FloatRect*, bool alternative);

  // 0 until there are two pictures. A tuning switch writes the value on the picture, if any.
  Result GetOutput(VideoDevice*, VideoResource* labelled, f32* value);

  // Null before the first picture.
  VideoResource* GetHistograms() const { return histograms_.Get(); }
  VideoResource* GetPreviousHistograms() const { return previousHistograms_.Get(); }
  VideoResource* GetValueHistory() const { return valueHistory_.Get(); }

 private:
  Result CreateResources(VideoDevice*);
  Result SetSize(VideoDevice*, ShaderPass* histogramPass, u32 width, u32 height);

  ShaderPass histogramPass_, wideHistogramPass_;  // for samples of one byte and of two
  ShaderPass comparisonPass_;
  WorkSurface histograms_, previousHistograms_;
  WorkSurface valueHistory_, values_[2];  // the latter in turns
  bool isCreated_ = false;
  u32 width_ = 0, height_ = 0;
  u32 newestValue_ = 0;
  u32 pictureCount_ = 0;  // of this size
};

}  // namespace roz
