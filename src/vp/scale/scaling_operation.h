#pragma once

#include <memory>
#include <optional>

#include "core/resource/work_surface.h"
#include "core/video/color_space.h"
#include "core/video/hdr_metadata.h"
#include "vp/scale/directional_scaler.h"
#include "vp/scale/video_scaler.h"

namespace roz {

// What an HDR picture is converted by; records and descriptions of the source and of the target.
struct HdrConversion {
  u32 sourceTransfer = 0;  // 0: a picture without HDR
  const HdrMetadataRecord *streamOrNull = nullptr, *displayOrNull = nullptr;
  ColorSpace source, target;
  const f32* procAmpOrNull = nullptr;  // the colour controls that the matrix has
};

// Scales pictures with the best operation that the GPU, the caller's wish and the sizes allow, and
// if that fails with a blit that has a filter of its own. Filters are those of ScalerFilter; -1, 0
// and 1 leave the choice.
class ScalingOperation : public RootObject {
 public:
  virtual void ReleaseResources(VideoDevice*);

  // YUV to YUV
  Result SelectScaler(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect& toRect,
                      const FloatRect& fromRect, i32 filter);
  // NV12 and P010 to RGB; no matrix: the one for the picture.
  Result ScaleToRgb(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect& toRect,
                    const FloatRect& fromRect, const ColorConversionMatrix* orNull, u32 rotation,
                    i32 filter);
  // RGB to the same RGB; without a rectangle the whole target.
  Result ScaleRgb(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect* toRect,
                  const FloatRect& fromRect);

  // Only where the family has tone mapping; else kResultNotHandled.
  virtual Result ConvertToRgbHdr(VideoDevice*, VideoResource* to, VideoResource* from,
                                 const FloatRect& toRect, const FloatRect& fromRect,
                                 const ColorConversionMatrix&, const HdrConversion&);
  virtual Result ConvertToYuvHdr(VideoDevice*, VideoResource* to, VideoResource* from,
                                 const FloatRect& toRect, const FloatRect& fromRect,
                                 const ColorConversionMatrix&, const HdrConversion&);

 private:
  // Of the texture with the blit's filter.
  struct FilterInputs {
    bool isSinc = false;
    f32 zoomX = 0, zoomY = 0, sharpness = 0;
  };

  Result UpdateFilterTable(VideoDevice*, const FloatRect& toRect, const FloatRect& fromRect);
  Result Blit(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect& toRect,
              const FloatRect& fromRect, const ColorConversionMatrix*, u32 rotation);

  std::optional<VideoScaler> scaler_, lumaScaler_, chromaScaler_;
  std::optional<DirectionalScaler> directionalScaler_;

  WorkSurface filterTable_;
  bool isTableFilled_ = false;
  FilterInputs tableInputs_;
};

std::unique_ptr<ScalingOperation> CreateScalingOperation(const Gpu&);

}  // namespace roz
