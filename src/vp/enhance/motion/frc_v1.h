#pragma once

#include "vp/enhance/common/surface_ring.h"
#include "vp/enhance/motion/frc_base.h"
#include "vp/enhance/motion/motion_estimator.h"
#include "vp/passes/scene_change_detector.h"

namespace roz {

// The first converter: pictures at phases 1, 3 and 5, by the motion of blocks.
class FrcV1 : public FrcBase {
 public:
  void ReleaseResources(VideoDevice*) override;
  void Reset() override;
  u32 GetFrameDelay(u32 cadence) const override { return cadence == 1 ? 5 : cadence == 2 ? 4 : 0; }
  u32 GetVersion() const override { return 1; }

 protected:
  Result Interpolate(const Frame&) override;

 private:
  enum Text : u32 { kEasyText, kHardText, kFallbackText, kTextCount };

  Result Prepare(VideoDevice*, const VideoResource& picture);
  void UpdateStrength(const Frame&);
  void FollowPhase(const CadencePhase&);
  void ResetAnalysis();
  Result ShowPhase(const Frame&, u32 phase, f32 lastWeight);
  Result AddFilmFrame(const Frame&);
  Result ShiftVectors(const Frame&);
  Result Mix(const Frame&, i32 first, f32 weight);
  Result CopyLate(const Frame&);
  void ReadStatistics(VideoDevice*);
  void DrawTexts(const Frame&);

  MotionEstimator estimator_;
  SceneChangeDetector sceneDetector_;
  VideoResource* sceneChange_ = nullptr;  // the detector's, or nothing changes

  u32 width_ = 0, height_ = 0;
  SurfaceRing blurred_{4}, staticGains_{4};  // by film frame
  SurfaceRing forward_{3}, backward_{3};     // vectors, shifted in time
  WorkSurface staticHistory_, staticMask_;   // of half the size
  WorkSurface statistics_, fallbackOutput_, accumulator_, noSceneChange_, fallbackResult_;
  WorkSurface texts_[kTextCount];

  u32 strength_ = 100, fallbackStrength_ = 50;  // percent
  f32 weights_[2] = {0.6667f, 0.5f};            // of the later picture, at phases 1 and 3
  u32 cadence_ = 0, expectedPhase_ = 1;
  u32 easyMismatches_ = 0, hardMismatches_ = 0;  // frames for which the texts still show
  bool hasFallenBack_ = false;
};

}  // namespace roz
