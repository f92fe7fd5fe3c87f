#pragma once

#include "vp/hdr/hdr_kernels.h"
#include "vp/hdr/matrix_buffer.h"
#include "vp/scale/scaler_request.h"

namespace roz {

// Scales P010 and converts it to RGB with half floats or eight bits: the first of two passes.
class P010ToRGBF16 {
 public:
  struct Settings {
    u32 transfer = 0;  // 0: none that is HDR
    f32 outputScale = 1;
    const HdrMetadataRecord *streamOrNull = nullptr, *displayOrNull = nullptr;  // both or none
    VideoResource* toneTableOrNull = nullptr;
  };

  Result Run(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect& toRect,
             const FloatRect& fromRect, const ColorConversionMatrix&, const Settings&);

 private:
  ScalerRequest request_;
  HdrThreads threads_;
  bool isReady_ = false;
  WorkSurface coefficients_;
  MatrixBuffer matrix_;
};

}  // namespace roz
