#pragma once

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

class ColorConversionMatrix {
 public:
  f32 m[12] = {};
  u32 matrixId = 0, transferType = 0;
  ColorConversionMatrix(VideoDevice*, const VideoResource*, const f32* procAmp, u32 range,
                        u32 colorSpace, bool useSettings);
  ColorConversionMatrix(VideoDevice*, u32 matrixId, const f32* procAmp, bool useSettings,
                        bool useCaller);
  void GetWithScaledOffsets(f32 out[12]) const;
  u32 TransformColor(u32 color) const;
};

u32 InverseColorMatrixId(u32 matrixId);

void ConvertColor8(u8 r, u8 g, u8 b, u8* y, u8* u, u8* v, u32 matrixId);

}  // namespace roz
