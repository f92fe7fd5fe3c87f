#pragma once

#include "vp/enhance/adaptivity/ha_noise_second_plane_stage.h"
#include "vp/enhance/adaptivity/histogram_strength.h"

namespace roz {

// Hides false contours: adds a little noise to the luma where it is smooth, and to the chroma if
// that is wanted.
class HaNoiseFilter {
 public:
  HaNoiseFilter();
  void Release();

  // The rectangle stays in its place. The chroma may be that of other pictures; none: luma alone.
  Result Process(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect&,
                 VideoResource* toChroma = nullptr, VideoResource* fromChroma = nullptr);

 private:
  Result Prepare(VideoDevice*, const VideoResource& picture);
  Result ProcessLuma(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect&,
                     const ContourNoise&);

  u32 width_ = 0, height_ = 0;
  u32 mapWidth_ = 0, mapPitch_ = 0, mapHeight_ = 0;  // of blocks of four by four
  HistogramStrength strength_;
  WorkSurface map_, smoothedMap_, noise_;
  ShaderPass mapPass_, smoothPass_, outputPass_;
  HaNoiseSecondPlaneStage chroma_;
};

}  // namespace roz
