#pragma once

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

// Kernels that put one picture into another of another format, and scale on the way. A plane
// stands for its resource, which must have the others, too. All give kResultFailed when nothing was
// launched, also where the GPU lacks the kernel.
namespace roz {

// One plane, of luma, chroma or RGB.
Result LaunchCopyBlit(VideoDevice*, SurfaceBase* to, SurfaceBase* from, const FloatRect& toRect,
                      const FloatRect& fromRect);

// Kernels read only YUY2 of the packed formats. This leaves them U and V exchanged.
Result LaunchUyvyToYvyu(VideoDevice*, SurfaceBase* to, SurfaceBase* from);

// Lines: of the frame, or only the even or the odd ones.
enum class ConvertedLines : u32 { All = 0, Even = 1, Odd = 2 };
Result LaunchYuy2ToNv12Conversion(VideoDevice*, SurfaceBase* toLuma, SurfaceBase* toChroma,
                                  SurfaceBase* from, const FloatRect& toRect,
                                  const FloatRect& fromRect, ConvertedLines);
Result LaunchNv12ToYuy2Conversion(VideoDevice*, SurfaceBase* to, SurfaceBase* fromLuma,
                                  SurfaceBase* fromChroma, const FloatRect& toRect,
                                  const FloatRect& fromRect);

Result LaunchYuvToRgb(VideoDevice*, SurfaceBase* to, SurfaceBase* fromLuma, SurfaceBase* fromChroma,
                      const FloatRect& toRect, const FloatRect& fromRect,
                      const ColorConversionMatrix&, f32 gamma);
Result LaunchYuy2ToRgb(VideoDevice*, SurfaceBase* to, SurfaceBase* from, const FloatRect& toRect,
                       const FloatRect& fromRect, const ColorConversionMatrix&, f32 gamma);

struct RgbToNv12Params {
  u32 alpha = 255;
  u32 rotation = 0;  // degrees
  const ColorConversionMatrix* conversion = nullptr;
  u32 channelType = 0;  // of the target's planes; 0: bytes

  // Only for half-float pictures and P010.
  const ColorConversionMatrix* input = nullptr;
  const GamutMatrix* twist = nullptr;
  f32 normFactor = 1;
};
// kResultNotHandled: a source whose pixels no kernel reads.
Result LaunchRgbToNv12Conversion(VideoDevice*, SurfaceBase* toLuma, SurfaceBase* toChroma,
                                 SurfaceBase* from, const FloatRect& toRect,
                                 const FloatRect& fromRect, const RgbToNv12Params&);

}  // namespace roz
