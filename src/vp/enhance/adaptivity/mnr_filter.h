#pragma once

#include "shader/operations/shader_pass.h"
#include "vp/enhance/adaptivity/mnr_parameters.h"

namespace roz {

struct PlaneRegion;

// Takes mosquito noise out of the luma: finds it in a picture, then smooths that picture where it
// is.
class MnrFilter : public RootObject {
 public:
  MnrFilter();
  void Release();

  // Strengths lie above 0 and up to 1; an adaptive filter has one of its own.
  Result Analyze(VideoDevice*, VideoResource* picture, f32 strength, bool isAdaptive);
  // Of the picture that was analysed. The rectangle stays in its place.
  Result Render(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect&);

 private:
  // A picture as bytes, and where the region begins in it.
  struct Place {
    SurfaceBase* plane = nullptr;
    u32 pitch = 0, start = 0;
  };

  Result Prepare(VideoDevice*, const VideoResource& picture);
  Result SetAnalysisConstants(VideoDevice*, const SurfaceBase& luma);
  Result UpdateWeights(VideoDevice*);
  Result Smooth(VideoDevice*, ShaderPass&, const Place& to, const Place& from, const PlaneRegion&,
                f32 gain, u32 window, i32 mode);
  void DrawStrength(VideoDevice*, SurfaceBase* to);

  u32 width_ = 0, height_ = 0;         // of the luma
  u32 mapPitch_ = 0;                   // of the maps of full size, and of the smoothed picture
  u32 halfWidth_ = 0, halfPitch_ = 0;  // of the others
  MnrParameters parameters_;
  i32 mode_ = 0;

  WorkSurface noise_, halfNoise_, spreadHalfNoise_, edges_, result_;  // maps, a byte for each pixel
  WorkSurface statistics_, weights_, smoothed_;
  MnrParameters weightsFor_;
  bool hasWeights_ = false;
  ShaderPass findPass_, spreadPass_, edgePass_, joinPass_, smoothPass_, secondSmoothPass_;
};

}  // namespace roz
