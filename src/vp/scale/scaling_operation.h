#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Filter: 22, 44, 84, 88, 8822; -1, 0, 1 none.
class ScalingOperation : public RootObject {
 public:
  virtual void ReleaseResources(VideoDevice*);
  virtual Result SelectScaler(VideoDevice*, VideoResource* to, VideoResource* from,
                              const FloatRect& toRect, const FloatRect& fromRect, u32 filter);
  virtual Result ScaleToRgb(VideoDevice*, VideoResource* to, VideoResource* from,
                            const FloatRect& toRect, const FloatRect& fromRect,
                            const ColorConversionMatrix* orNull, u32 extra, u32 filter);
  virtual Result ScaleRgb(VideoDevice*, VideoResource* to, VideoResource* from,
                          const FloatRect* toRect, const FloatRect& fromRect);
};

}  // namespace roz
