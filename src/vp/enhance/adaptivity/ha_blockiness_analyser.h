#pragma once

#include "shader/operations/shader_pass.h"

namespace roz {

// Measures how much the blocks of eight by eight that coding leaves can be seen, and smooths their
// edges accordingly.
class HaBlockinessAnalyser {
 public:
  HaBlockinessAnalyser();
  void Release(VideoDevice*);

  Result Analyse(VideoDevice*, VideoResource* picture, const FloatRect&);
  // Of the picture that was analysed. The rectangle stays in its place.
  Result Render(VideoDevice*, VideoResource* toLuma, VideoResource* toChroma,
                VideoResource* fromLuma, VideoResource* fromChroma, const FloatRect&);

  i32 GetLevel() const { return level_; }  // 0 to 100, or -1: nothing to smooth

 private:
  struct Area;

  Result Prepare(VideoDevice*, const Area&);
  Result Measure(VideoDevice*, SurfaceBase* luma, const Area&);
  Result BuildMaps(VideoDevice*, SurfaceBase* luma, const Area&);

  u32 width_ = 0, height_ = 0;  // of the rectangle
  bool isAutomatic_ = false;
  u32 pictureCount_ = 0;  // measured ones
  i32 level_ = -1;
  f32 blockiness_ = 0;  // smoothed

  WorkSurface differences_[2], sums_[2], edges_[2];  // across and down, by block
  WorkSurface totals_[2];                            // stay locked for the CPU
  ShaderPass measurePass_, differencePass_, edgePass_, copyPass_, acrossPass_, downPass_;
};

}  // namespace roz
