#pragma once

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"
#include "core/video/picture_place.h"
#include "vp/scale/scaler_parameter_table.h"

namespace roz {

// Shrinks NV12 into NV12, YV12 or YUY2 with filters that suit the factor. What a factor above 3
// asks of a direction takes two stages. It keeps its pictures and filters while the sizes stay.
class MultiStageShaderPass : public RootObject {
 public:
  ~MultiStageShaderPass() override;

  void ReleaseResources(VideoDevice*);
  Result Run(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect& toRect,
             const FloatRect& fromRect, u32 rotation);

 private:
  struct Stage {
    VideoResource *picture = nullptr, *coefficients = nullptr;
    f32 width = 0, height = 0;  // asked for, so with fractions
  };
  struct Input;

  Result Prepare(VideoDevice*, const PicturePlace&, bool isProtected);
  bool ChooseParameters(const VideoDevice&, f32 horizontalFactor, f32 verticalFactor);
  Result CreatePicture(VideoDevice*, Stage*, f32 width, f32 height, bool isProtected);
  Result FillCoefficients(VideoDevice*, Stage*, bool haveChanged);
  Result RunStages(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect& toRect,
                   const FloatRect& fromRect, u32 rotation);

  Stage first_, last_;
  ScalerParameters horizontal_, vertical_;
  f32 horizontalFactor_ = 0, verticalFactor_ = 0;  // that the parameters are for
};

}  // namespace roz
