#include "core/video/color_conversion.h"

#include "core/first_form.h"

namespace roz {

ColorConversionMatrix::ColorConversionMatrix(VideoDevice*, const VideoResource*, const f32* procAmp,
                                             u32 range, u32 colorSpace, bool useSettings) {
  ROZ_FIRST_FORM();
}

ColorConversionMatrix::ColorConversionMatrix(VideoDevice*, u32 matrixId, const f32* procAmp,
                                             bool useSettings, bool useCaller) {
  ROZ_FIRST_FORM();
}

void ColorConversionMatrix::GetWithScaledOffsets(f32 out[12]) const { ROZ_FIRST_FORM(); }

u32 ColorConversionMatrix::TransformColor(u32 color) const {
  ROZ_FIRST_FORM();
  return {};
}

u32 InverseColorMatrixId(u32 matrixId) {
  ROZ_FIRST_FORM();
  return {};
}

void ConvertColor8(u8 r, u8 g, u8 b, u8* y, u8* u, u8* v, u32 matrixId) { ROZ_FIRST_FORM(); }

}  // namespace roz
