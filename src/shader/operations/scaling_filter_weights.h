#pragma once

#include <limits>
#include <span>

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

inline constexpr f32 kScalingSharpness = 4;

// --- The texture unit's four-tap filter: weights for positions from 0 to 8/16 past a texel

inline constexpr u32 kScalingPhases = 9;

// ratio: of the target's size to the source's. Below 1 the filter also keeps out what the smaller
// picture can't show.
void ComputeScalingFilterTaps(f32 ratio, f32 sharpness, f32 weights[kScalingPhases][4]);

// The weights as the GPU takes them. One for each caller that scales: it computes only when the
// ratios change.
class ScalingFilterState {
 public:
  // For ShaderDraw::filterWeights; nothing for an empty rectangle.
  std::span<const u32> GetWords(const FloatRect& toRect, const FloatRect& fromRect);

 private:
  static constexpr f32 kUnknown = std::numeric_limits<f32>::quiet_NaN();

  f32 ratioX_ = kUnknown, ratioY_ = kUnknown;
  u32 words_[2 * kScalingPhases * 2] = {};  // across, then down; two weights in a word
};

// --- A table that programs read: four weights for every 1/128 texel

inline constexpr u32 kCubicPhases = 128;

void ComputeCubicFilterWeights(f32 weights[4 * kCubicPhases], f32 sharpness);

// Also for smaller pictures: a cutoff below 1, like the ratio above, keeps out what they can't
// show.
void BuildResamplingTable(f32 weights[4 * kCubicPhases], f32 cutoff, f32 sharpness);

}  // namespace roz
