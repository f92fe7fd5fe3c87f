#pragma once

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"
#include "gpu/surfaces/surface_format.h"

namespace roz {

// Where a picture goes and where it comes from, in pixels of the two surfaces. A turn of 0, 90, 180
// or 270 degrees.
struct ScaledPlacement {
  FloatRect toRect, fromRect;
  u32 rotation = 0;
};

// Draws that convert pictures to RGB, each for one layout, and that stretch and turn RGB.
struct ConversionDraws {
  // NV12, between two texels or, with the second one, with the filter for four.
  static Result FromNv12(VideoDevice*, SurfaceBase* to, SurfaceBase* luma, SurfaceBase* chroma,
                         const ScaledPlacement&, const ColorConversionMatrix&, f32 exponent);
  static Result FromNv12FourTaps(VideoDevice*, SurfaceBase* to, SurfaceBase* luma,
                                 SurfaceBase* chroma, const ScaledPlacement&,
                                 const ColorConversionMatrix&);
  // YUY2 and UYVY
  static Result FromYuy2(VideoDevice*, SurfaceBase* to, SurfaceBase* yuy2, const ScaledPlacement&,
                         const ColorConversionMatrix&, f32 exponent);
  static Result FromUyvy(VideoDevice*, SurfaceBase* to, SurfaceBase* uyvy, const ScaledPlacement&,
                         const ColorConversionMatrix&, f32 exponent);
  // Three planes
  static Result FromThreePlanes(VideoDevice*, SurfaceBase* to, SurfaceBase* const planes[3],
                                const ScaledPlacement&, const ColorConversionMatrix&, f32 exponent);

  static Result RenderRgb(VideoDevice*, SurfaceBase* to, SurfaceBase* from, const ScaledPlacement&,
                          SurfaceFormat toFormat, SurfaceFormat fromFormat);
  // In a format that both have; does not turn.
  static Result RenderRgbBicubic(VideoDevice*, SurfaceBase* to, SurfaceBase* from,
                                 const FloatRect& toRect, const FloatRect& fromRect, SurfaceFormat);
  // Rectangles in elements of the formats, channels as in TextureView.
  static Result RenderRgbSwizzled(VideoDevice*, SurfaceBase* to, SurfaceBase* from,
                                  const ScaledPlacement&, SurfaceFormat toFormat,
                                  SurfaceFormat fromFormat, const u8 channels[4]);

  static Result ConvertYuy2ToNv12(VideoDevice*, SurfaceBase* luma, SurfaceBase* chroma,
                                  SurfaceBase* yuy2, const ScaledPlacement&);
};

}  // namespace roz
