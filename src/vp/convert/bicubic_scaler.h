#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// The device's scaler and converter.
class BicubicScaler : public RootObject {
 public:
  virtual void ReleaseResources(VideoDevice*);
  virtual Result ScalePlane(VideoDevice*, SurfaceBase* to, SurfaceBase* from,
                            const FloatRect& toRect, const FloatRect& fromRect, const BlitParams&);
  virtual Result ScalePlanes(VideoDevice*, SurfacePlanes* to, SurfacePlanes* from,
                             const FloatRect& toRect, const FloatRect& fromRect, const BlitParams&);
  virtual Result WeaveFields(VideoDevice*, SurfaceBase* to, SurfaceBase* first, SurfaceBase* second,
                             const FloatRect& toRect, const FloatRect& fromRect);
  virtual Result FillRect(VideoDevice*, SurfaceBase*, const FloatRect&, u32 value);
  virtual Result ScaleToRgb(VideoDevice*, VideoResource* to, VideoResource* from,
                            const FloatRect& toRect, const FloatRect& fromRect, const BlitParams&);
  virtual Result RunPcomStage(VideoDevice*, VideoResource* to, VideoResource* from,
                              const FloatRect& toRect, const FloatRect& fromRect,
                              const BlitParams&);  // RGB to NV12
};

}  // namespace roz
