#pragma once

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Filters by their taps across and down. The last one chooses by the picture's content.
enum ScalerFilter : i32 {
  kFilter2x2 = 22,
  kFilter4x4 = 44,
  kFilter8x4 = 84,
  kFilter8x8 = 88,
  kFilterAdaptive = 8822
};

// Everything that the constants and tables of a scaler depend on.
struct ScalerRequest {
  // Also reads the settings. No matrix: the picture stays YUV.
  static ScalerRequest Create(VideoDevice*, const FloatRect& toRect, const FloatRect& fromRect,
                              i32 filter, const ColorConversionMatrix* orNull);

  // Takes over the other one; false if it was the same.
  bool Update(const ScalerRequest&);

  f32 GetRatioX() const;  // source size by target size
  f32 GetRatioY() const;

  FloatRect toRect, fromRect;
  i32 filter = 0;
  u32 isRgb = 0, isHalfSize = 0;  // half: exactly, which has a filter of its own
  u32 variant = 0;
  f32 gamma = 1;
  f32 matrix[12] = {};  // three rows of four
};

}  // namespace roz
