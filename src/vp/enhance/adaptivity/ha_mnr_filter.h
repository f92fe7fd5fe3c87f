#pragma once

#include "vp/enhance/adaptivity/mnr_filter.h"
#include "vp/enhance/adaptivity/spectral_analysis.h"
#include "vp/enhance/adaptivity/spectral_decision.h"

namespace roz {

// Removes mosquito noise at full strength where the spectrum of the video asks for it, otherwise as
// the user wants it. Strong noise of a full HD picture is removed from a small copy, whose
// difference then goes to the picture.
class HaMnrFilter {
 public:
  void Release(VideoDevice*);

  Result Analyze(VideoDevice*, VideoResource* picture, const FloatRect&, f32 strength,
                 bool isAdaptive);
  // Of the picture that was analysed: only its luma. The rectangle stays in its place.
  Result Render(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect&);

 private:
  Result UpdateDecision(VideoDevice*, VideoResource* picture, const FloatRect&);
  Result PrepareSmallPictures(VideoDevice*, const VideoResource& like);
  Result RenderSmall(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect&);
  void DrawMark(VideoDevice*, SurfaceBase* to);

  u32 width_ = 0, height_ = 0;
  bool isAnalyzing_ = false;
  SpectralAnalysis analysis_;
  SpectralDecision decision_;
  MnrFilter noise_;
  WorkSurface small_, smallClean_, smallMix_, enlarged_;
};

}  // namespace roz
