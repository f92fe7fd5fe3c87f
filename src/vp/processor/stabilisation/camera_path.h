#pragma once

#include "vp/processor/stabilisation/motion_models.h"
#include "vp/processor/stabilisation/stabilization_params.h"

namespace roz {

// What the last 256 frames did, and from that a smooth path for the camera. Each frame's correction
// leads from the real path to the smooth one.
class CameraPath {
 public:
  struct Frame {
    const MotionEstimate& motion;
    bool isReset = false;   // it has nothing to do with those before
    bool fadesOut = false;  // letterboxed pictures aren't corrected
    u32 sceneValue = 0;     // from analyzerLimit on: a cut
    u32 delay = 0;          // frames between the newest one and the one that is shown
    f32 zoom = 1;
    f32 fade = 0;               // for the second way: 1 is no correction
    bool detectsShake = false;  // for the second way too
  };

  void Reset() { length_ = 0; }

  // Two ways: the weighted mean of all motions, or only what they have in common.
  void Update(const MotionTuning&, const Frame&, StabilizationParams*);
  void UpdateConservative(const MotionTuning&, const Frame&, StabilizationParams*);

  // Of ten frames, after the last of them went the second way.
  bool HasNewVerdict() const { return shakeCount_ == 0; }
  bool Shakes() const { return shakes_; }

 private:
  static constexpr u32 kFrames = 256, kPictures = StabilizationParams::kPictures;

  struct Motion {
    f32 values[kMotionValues] = {};
    f32 weight = 0;
    bool isValid = false;
  };
  struct Past {
    Motion models[kMotionModels];  // or one for all of them; in the second way, that and the mean
    f32 fadeCounter = 0;
    bool isStatic = false;
    u32 significantCount = 0;
    bool agrees[kMotionValues] = {};  // the models, on the direction
  };
  struct Window {
    u32 start = 0, end = 0;
  };
  struct Fit {
    f32 smoothed = 0, actual = 0;
  };

  void AddFrame();
  void CombineModels(const MotionTuning&, const Frame&, const MotionEstimate&);
  void KeepModels(const MotionTuning&, const Frame&, const MotionEstimate&);
  void CombineCautiously(const MotionTuning&, const Frame&, const MotionEstimate&);
  void MarkStatic(const MotionTuning&, u32 models);
  f32 UpdateFade(const MotionTuning&, bool fadesOut);
  Window FindWindow(u32 model, u32 delay) const;

  void BuildKernel(const MotionTuning&, u32 delay);
  Fit FitPathSegment(const MotionTuning&, u32 model, u32 value, Window, u32 position) const;
  void UpdateStrength(const MotionTuning&, f32* strength, bool isValid, bool rises) const;
  f32 Limit(const MotionTuning&, const Frame&, u32 model, u32 value, Window, u32 position,
            f32 place, f32 actual) const;
  void CorrectPictures(u32 model, u32 value, Window, f32 place);
  void WriteTransforms(const Frame&, Window, StabilizationParams*) const;
  void DetectShake(const MotionTuning&);

  Past frames_[kFrames];  // the newest one first
  u32 length_ = 0;
  bool isShortOfInliers_ = false;
  u32 significantModels_ = 0;  // bits, of the combined ones

  f32 kernel_[kFrames][kMotionValues] = {};  // weights in time
  f32 kernelWidths_[kMotionValues] = {};
  u32 kernelCentre_ = kFrames;

  f32 held_[kMotionModels][kMotionValues] = {};     // while the picture stands still
  f32 strength_ = 0;                                // of the correction
  f32 strengths_[kMotionValues] = {};               // in the second way
  f32 corrections_[kPictures][kMotionValues] = {};  // of this frame

  static constexpr u32 kShakeFrames = 10;
  f32 shakeX_[kShakeFrames] = {}, shakeY_[kShakeFrames] = {};
  u32 shakeCount_ = 0;
  bool shakes_ = false;
};

}  // namespace roz
