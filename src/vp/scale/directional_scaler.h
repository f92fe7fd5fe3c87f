#pragma once

#include "core/resource/work_surface.h"

namespace roz {

// Doubles the size of a picture along its edges and converts it to RGB.
class DirectionalScaler {
 public:
  Result Execute(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect& toRect,
                 const FloatRect& fromRect, const ColorConversionMatrix&);

 private:
  WorkSurface matrix_, intermediate_;
  bool isMatrixWritten_ = false;
  f32 rows_[12] = {};
};

}  // namespace roz
