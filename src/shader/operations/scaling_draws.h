#pragma once

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"
#include "gpu/surfaces/surface_format.h"

// Draws that scale, turn and convert. All fail where the GPU lacks the program. Rectangles are in
// pixels of their surface; `rotation` is 0, 90, 180 or 270 degrees.
namespace roz {

class ScalingFilterState;

// --- YUV to RGB. The forms with a filter scale luma with four taps, the others between two texels

Result ConvertNv12ToRgbFourTaps(VideoDevice*, ScalingFilterState&, SurfaceBase* to,
                                SurfaceBase* luma, SurfaceBase* chroma, const FloatRect& toRect,
                                const FloatRect& fromRect, u32 rotation);
Result ConvertNv12ToRgb(VideoDevice*, SurfaceBase* to, SurfaceBase* luma, SurfaceBase* chroma,
                        const FloatRect& toRect, const FloatRect& fromRect, u32 rotation);
Result ConvertYuy2ToRgb(VideoDevice*, SurfaceBase* to, SurfaceBase* yuy2, const FloatRect& toRect,
                        const FloatRect& fromRect, u32 rotation);
Result ConvertUyvyToRgb(VideoDevice*, SurfaceBase* to, SurfaceBase* uyvy, const FloatRect& toRect,
                        const FloatRect& fromRect, u32 rotation);

// Three planes, V before U as YV12 has them.
Result ConvertYv12ToRgbFourTaps(VideoDevice*, ScalingFilterState&, SurfaceBase* to,
                                SurfaceBase* luma, SurfaceBase* v, SurfaceBase* u,
                                const FloatRect& toRect, const FloatRect& fromRect, u32 rotation);
Result ConvertYv12ToRgb(VideoDevice*, SurfaceBase* to, SurfaceBase* luma, SurfaceBase* v,
                        SurfaceBase* u, const FloatRect& toRect, const FloatRect& fromRect,
                        u32 rotation);

// --- With weights out of a texture of kCubicPhases by 2

// One plane: of YUV, then of RGB.
Result ScaleYuvPlaneCubic(VideoDevice*, SurfaceBase* to, SurfaceBase* from, SurfaceBase* weights,
                          const FloatRect& toRect, const FloatRect& fromRect);
Result ScaleRgbCubic(VideoDevice*, SurfaceBase* to, SurfaceBase* from, SurfaceBase* weights,
                     const FloatRect& toRect, const FloatRect& fromRect);

// NV12 to RGB; the second one with a matrix and an alpha.
Result ConvertNv12ToRgbCubic(VideoDevice*, SurfaceBase* to, SurfaceBase* luma, SurfaceBase* chroma,
                             SurfaceBase* weights, const FloatRect& toRect,
                             const FloatRect& fromRect, u32 rotation);
Result ConvertNv12ByMatrixCubic(VideoDevice*, SurfaceBase* to, SurfaceBase* luma,
                                SurfaceBase* chroma, SurfaceBase* weights, SurfaceFormat lumaFormat,
                                SurfaceFormat chromaFormat, const FloatRect& toRect,
                                const FloatRect& fromRect, const ColorConversionMatrix&,
                                u32 rotation, f32 alpha);

// --- Other layouts of the chroma: NV12 to the planes of YV12, and to YUY2

Result SplitChroma(VideoDevice*, SurfaceBase* toFirst, SurfaceBase* toSecond, SurfaceBase* chroma,
                   const FloatRect& toRect, const FloatRect& fromRect, u32 rotation);
Result ConvertNv12ToYuy2(VideoDevice*, SurfaceBase* to, SurfaceBase* luma, SurfaceBase* chroma,
                         const FloatRect& toRect, const FloatRect& fromRect, u32 rotation);

// --- Stages of a strong reduction

// Luma, then chroma, with a table of coefficients.
Result ReduceLuma(VideoDevice*, SurfaceBase* to, SurfaceBase* luma, SurfaceBase* coefficients,
                  const FloatRect& toRect, const FloatRect& fromRect, u32 rotation);
Result ReduceChroma(VideoDevice*, SurfaceBase* to, SurfaceBase* chroma, SurfaceBase* coefficients,
                    const FloatRect& toRect, const FloatRect& fromRect, u32 rotation);

// The last one, to luma and to YUY2.
struct ReductionTuning {
  f32 a = 0, b = 0;
};
Result FinishReduction(VideoDevice*, SurfaceBase* to, SurfaceBase* luma, const FloatRect& toRect,
                       const FloatRect& fromRect, u32 rotation, ReductionTuning);
Result FinishReductionToYuy2(VideoDevice*, SurfaceBase* to, SurfaceBase* luma, SurfaceBase* chroma,
                             const FloatRect& toRect, const FloatRect& fromRect, u32 rotation,
                             ReductionTuning);

}  // namespace roz
