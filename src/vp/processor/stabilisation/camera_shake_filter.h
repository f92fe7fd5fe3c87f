#pragma once

#include <memory>

#include "core/float_rect.h"
#include "core/resource/work_surface.h"
#include "vp/processor/stabilisation/camera_shake_logo.h"
#include "vp/processor/stabilisation/stabilization_params.h"

namespace roz {

class WarpFusePass;

// Takes out the shaking of a camera: keeps the last pictures and shows one of them, moved as the
// motion analysis says, with the others behind its edges.
class CameraShakeFilter : public RootObject {
 public:
  CameraShakeFilter();
  ~CameraShakeFilter() override;

  // The next picture of a video, to a part of the output. NV12 only.
  Result Run(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect&,
             StabilizationParams&, const StreamDesc&);
  void Reset();  // forgets the pictures, not the surfaces
  void ReleaseResources(VideoDevice*);

 private:
  static constexpr u32 kPictures = StabilizationParams::kPictures;
  struct Frame;

  Result SetUp(VideoDevice*, const VideoResource& to, const VideoResource& from);
  Result Stabilise(Frame&, VideoResource* from);
  void ForgetUnusable(const Frame&);
  Result Keep(VideoDevice*, VideoResource* from);
  void CollectPictures(Frame*) const;
  Result RunPasses(const Frame&);

  std::unique_ptr<WarpFusePass> pass_;
  WorkSurface weights_;  // of a cubic filter

  struct Picture {
    WorkSurface surface;
    bool isValid = false;
  } pictures_[kPictures];  // a ring
  u32 newest_ = 0;
  FloatRect lastRect_;

  CameraShakeLogo logo_;
};

// How far a picture of this height may be moved, in pixels.
f32 ComputeStabilizationMargin(const FloatRect&);

}  // namespace roz
