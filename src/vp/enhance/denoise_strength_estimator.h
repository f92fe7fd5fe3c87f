#pragma once

#include "shader/operations/shader_pass.h"

namespace roz {

// Finds out how much noise pictures have, by comparing each one with the one before on the GPU. The
// CPU takes the result one picture late, so that it never waits.
class DenoiseStrengthEstimator : public RootObject {
 public:
  DenoiseStrengthEstimator();

  void ReleaseResources(VideoDevice*);
  Result Process(VideoDevice*, SurfaceBase* nextPicture);

  // Replaces a strength, 0 to 1, by what the noise of the last pictures asks for. Leaves it when
  // nobody wants that, or before the first picture.
  Result GetDenoiseStrength(VideoDevice*, f32& strength);
  f32 GetLevel() const { return level_; }  // that it last gave

  // What the GPU measured: the last value that the CPU can have, and where the newest one will be.
  // kResultIncomplete before the first picture.
  Result GetResult(VideoDevice*, u32* value);
  Result GetResultSurface(VideoDevice*, SurfaceBase**);

 private:
  Result Prepare(VideoDevice*, const SurfaceBase& picture);
  Result CreateResources(VideoDevice*, bool isProtected);
  Result SetConstants(VideoDevice*);
  Result Analyze(VideoDevice*);
  Result ReadResult(VideoDevice*);

  u32 width_ = 0, height_ = 0;
  u32 pictureCount_ = 0;  // of this size
  WorkSurface pictures_[2], differences_, rows_;
  ShaderPass differencePass_, rowPass_, sumPass_;

  // In turns; always locked for the CPU, which reads the one while the GPU writes the other.
  WorkSurface results_[2];
  u32 newestResult_ = 0;

  // For the last picture.
  bool isAnalyzed_ = false, isRead_ = false;
  u32 result_ = 0;

  f32 level_ = 0;
};

}  // namespace roz
