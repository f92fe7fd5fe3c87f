#pragma once

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"
#include "gpu/surfaces/surface_format.h"

// Draws that scale, turn and convert, named after their operations. All fail where the GPU lacks
// the operation. Rectangles are in pixels of their surface; `rotation` is 0, 90, 180 or 270
// degrees.
namespace roz {

class ScalingFilterState;

// --- YUV to RGB. The forms with a filter scale luma with four taps, the others between two texels

Result RunShaderOp42(VideoDevice*, ScalingFilterState&, SurfaceBase* to, SurfaceBase* luma,
                     SurfaceBase* chroma, const FloatRect& toRect, const FloatRect& fromRect,
                     u32 rotation);
Result RunShaderOp42B(VideoDevice*, SurfaceBase* to, SurfaceBase* luma, SurfaceBase* chroma,
                      const FloatRect& toRect, const FloatRect& fromRect, u32 rotation);
Result RunShaderOp42C(VideoDevice*, SurfaceBase* to, SurfaceBase* yuy2, const FloatRect& toRect,
                      const FloatRect& fromRect, u32 rotation);
Result RunShaderOp42D(VideoDevice*, SurfaceBase* to, SurfaceBase* uyvy, const FloatRect& toRect,
                      const FloatRect& fromRect, u32 rotation);

// Three planes, V before U as YV12 has them.
Result RunShaderOp43(VideoDevice*, ScalingFilterState&, SurfaceBase* to, SurfaceBase* luma,
                     SurfaceBase* v, SurfaceBase* u, const FloatRect& toRect,
                     const FloatRect& fromRect, u32 rotation);
Result RunShaderOp43B(VideoDevice*, SurfaceBase* to, SurfaceBase* luma, SurfaceBase* v,
                      SurfaceBase* u, const FloatRect& toRect, const FloatRect& fromRect,
                      u32 rotation);

// --- With weights out of a texture (CreateCubicWeightTexture)

// One plane: of YUV, then of RGB.
Result RunShaderOp41(VideoDevice*, SurfaceBase* to, SurfaceBase* from, SurfaceBase* weights,
                     const FloatRect& toRect, const FloatRect& fromRect);
Result RunShaderOp47(VideoDevice*, SurfaceBase* to, SurfaceBase* from, SurfaceBase* weights,
                     const FloatRect& toRect, const FloatRect& fromRect);

// NV12 to RGB; operation 40 with a matrix and an alpha.
Result RunShaderOp49(VideoDevice*, SurfaceBase* to, SurfaceBase* luma, SurfaceBase* chroma,
                     SurfaceBase* weights, const FloatRect& toRect, const FloatRect& fromRect,
                     u32 rotation);
Result RunShaderOp40(VideoDevice*, SurfaceBase* to, SurfaceBase* luma, SurfaceBase* chroma,
                     SurfaceBase* weights, SurfaceFormat lumaFormat, SurfaceFormat chromaFormat,
                     const FloatRect& toRect, const FloatRect& fromRect,
                     const ColorConversionMatrix&, u32 rotation, f32 alpha);

// --- Other layouts of the chroma: NV12 to the planes of YV12, and to YUY2

Result RunShaderOp50(VideoDevice*, SurfaceBase* toFirst, SurfaceBase* toSecond, SurfaceBase* chroma,
                     const FloatRect& toRect, const FloatRect& fromRect, u32 rotation);
Result RunShaderOp51(VideoDevice*, SurfaceBase* to, SurfaceBase* luma, SurfaceBase* chroma,
                     const FloatRect& toRect, const FloatRect& fromRect, u32 rotation);

// --- Stages of a strong reduction

// Luma, then chroma, with a table of coefficients.
Result RunShaderOp62(VideoDevice*, SurfaceBase* to, SurfaceBase* luma, SurfaceBase* coefficients,
                     const FloatRect& toRect, const FloatRect& fromRect, u32 rotation);
Result RunShaderOp65(VideoDevice*, SurfaceBase* to, SurfaceBase* chroma, SurfaceBase* coefficients,
                     const FloatRect& toRect, const FloatRect& fromRect, u32 rotation);

// The last one, to luma and to YUY2.
struct ReductionTuning {
  f32 a = 0, b = 0;
};
Result RunShaderOp63(VideoDevice*, SurfaceBase* to, SurfaceBase* luma, const FloatRect& toRect,
                     const FloatRect& fromRect, u32 rotation, ReductionTuning);
Result RunShaderOp64(VideoDevice*, SurfaceBase* to, SurfaceBase* luma, SurfaceBase* chroma,
                     const FloatRect& toRect, const FloatRect& fromRect, u32 rotation,
                     ReductionTuning);

}  // namespace roz
