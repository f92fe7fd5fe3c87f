#pragma once

#include <span>

#include "core/root_object.h"

namespace roz {

// How unevenly a curve bends where the picture has many pixels: 1 for a straight one. `offsets`: by
// how much it moves each level; a level is well used above the threshold.
f32 RateCurve(std::span<const f32> offsets, std::span<const u32> histogram, u32 threshold);

// Makes a luma curve for 8-bit video that uses the levels more evenly, keeps the mean brightness,
// and changes only as fast as the pictures do.
class ContrastCurveTracker {
 public:
  static constexpr u32 kLevels = 256;

  struct Settings {
    f32 strength = 0.5f;
    bool fadesHighlights = true;  // nothing gets brighter there
    f32 amount = 1;               // of all that the curve may do
  };

  void Update(const u32* histogram, u32 pixelCount, const Settings&);
  void Reset();

  const f32* GetLut() const { return lut_; }  // for each level, the one to show
  f32 GetGain() const { return smoothedGain_; }

 private:
  void BuildOffsets(const u32* histogram, u32 pixelCount, const Settings&);
  f32 LimitOffsets(const u32* histogram, f32 amount);
  void KeepMean(const u32* histogram, u32 pixelCount, f32 limit, const Settings&);

  f32 offsets_[kLevels] = {};  // for the last picture
  f32 smoothedOffsets_[kLevels] = {}, smoothedGain_ = 0;
  i32 reference_[kLevels] = {};  // smoothed histogram
  f32 lut_[kLevels] = {};
};

}  // namespace roz
