#pragma once

#include <span>

#include "core/float_rect.h"
#include "core/resource/work_surface.h"

namespace roz {

// Sharpens luma, but never beyond what the pixels around already reach. How much depends on the
// user, on how far the picture is enlarged and on the other filters.
class DetailEnhanceV2 : public RootObject {
 public:
  void ReleaseResources(VideoDevice*);
  Result Process(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect& toRect,
                 const FloatRect& fromRect);

 private:
  struct Strength {
    f32 zeroCrossing = 0, edgeStrength = 0, overshootGain = 0, gain = 0;
  };

  Result Prepare(VideoDevice*, const VideoResource& from);
  static Strength ComputeParameters(const VideoDevice&, const FloatRect& toRect,
                                    const FloatRect& fromRect);
  void DrawTexts(VideoDevice*, VideoResource* to, const VideoResource& from, const Strength&,
                 const char* mode) const;

  WorkSurface map_, maximum_, minimum_, coefficients_;
  f32 sigma_ = 0;  // of the coefficients; 0: there are none
};

// The second derivative of a bell curve: rows of 11 values that sum up to 0.
void BuildLoGKernel11x11(std::span<f32, 121> out, f32 sigma);

}  // namespace roz
