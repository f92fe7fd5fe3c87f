#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Rows of the built-in matrices. YUV to RGB: 0 to 10; RGB to YUV: from 11 on.
enum ColorMatrixId : u32 {
  kMatrixFromBt601 = 0,
  kMatrixFromBt601Full = 1,
  kMatrixFromBt709 = 2,
  kMatrixFromBt709Full = 3,
  kMatrixFromBt2020TenBit = 4,
  kMatrixFromBt2020Full = 5,
  kMatrixToBt709 = 11,
  kMatrixToBt601 = 12,
  kMatrixToBt709Full = 13,
  kMatrixToBt601Full = 14,
  kMatrixToBt2020TenBit = 15,
  kMatrixToBt2020Full = 16,
  kColorMatrixCount = 19
};

// A matrix between YUV and RGB with brightness, contrast, hue and saturation folded in.
class ColorConversionMatrix {
 public:
  // Chosen for a picture; range: 1 of 16 to 235, 2 full; colorSpace: 1 BT.709, 2 BT.601, 4 BT.2020.
  ColorConversionMatrix(VideoDevice*, const VideoResource*, const f32* procAmp, u32 range,
                        u32 colorSpace, bool useSettings);
  // useSettings: the user's adjustments where the caller has none; useCaller: only the caller's.
  ColorConversionMatrix(VideoDevice*, u32 matrixId, const f32* procAmp, bool useSettings,
                        bool useCaller);

  // Three rows of four, for colours of 0 to 1.
  void GetWithScaledOffsets(f32 out[12]) const;
  u32 TransformColor(u32 color) const;  // packed; the top byte stays

  f32 m[12] = {};  // three offsets, then the coefficients
  u32 matrixId = 0, transferType = 0;

 private:
  void Build(VideoDevice*, u32 id, const f32* procAmp, bool useSettings, bool useCaller);
};

u32 InverseColorMatrixId(u32 matrixId);

void ConvertColor8(u8 r, u8 g, u8 b, u8* y, u8* u, u8* v, u32 matrixId);

}  // namespace roz
