#pragma once

#include "vp/hdr/hdr_scaler.h"
#include "vp/hdr/hdr_tone_mapper.h"
#include "vp/hdr/p010_converter.h"
#include "vp/scale/scaling_operation.h"

namespace roz {

// Also shows HDR pictures on displays with another range, gamut or transfer curve. Settings choose
// how: in one pass, or in two with tones mapped by the picture if wanted.
class HdrProcessor : public ScalingOperation {
 public:
  void ReleaseResources(VideoDevice*) override;

  Result ConvertToRgbHdr(VideoDevice*, VideoResource* to, VideoResource* from,
                         const FloatRect& toRect, const FloatRect& fromRect,
                         const ColorConversionMatrix&, const HdrConversion&) override;
  Result ConvertToYuvHdr(VideoDevice*, VideoResource* to, VideoResource* from,
                         const FloatRect& toRect, const FloatRect& fromRect,
                         const ColorConversionMatrix&, const HdrConversion&) override;

 private:
  // What became of the picture, for developers
  enum class Outcome : u32 { Bypass, ToneAndColor, Color };

  Result RunTwoPasses(VideoDevice*, const HdrPicture&, const ColorConversionMatrix&, u32 mode,
                      Outcome*);

  std::optional<HdrScaler> scaler_;
  std::optional<P010ToRGBF16> converter_;
  std::optional<HdrToneMapper> toneMapper_;
  WorkSurface intermediate_;
};

}  // namespace roz
