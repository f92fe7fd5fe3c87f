#include "vp/convert/bicubic_scaler.h"

#include "core/first_form.h"
#include "core/root_object.h"
#include "gpu/surfaces/surface_base.h"
#include "vp/legacy/passes/surface_draws.h"

namespace roz {

void BicubicScaler::ReleaseResources(VideoDevice*) { ROZ_FIRST_FORM(); }

Result BicubicScaler::ScalePlane(VideoDevice*, SurfaceBase* to, SurfaceBase* from,
                                 const FloatRect& toRect, const FloatRect& fromRect,
                                 const BlitParams&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result BicubicScaler::ScalePlanes(VideoDevice*, SurfacePlanes* to, SurfacePlanes* from,
                                  const FloatRect& toRect, const FloatRect& fromRect,
                                  const BlitParams&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result BicubicScaler::WeaveFields(VideoDevice*, SurfaceBase* to, SurfaceBase* first,
                                  SurfaceBase* second, const FloatRect& toRect,
                                  const FloatRect& fromRect) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result BicubicScaler::FillRect(VideoDevice* device, SurfaceBase* surface, const FloatRect& rect,
                               u32 value) {
  return SharedShaderPassA(device, surface, rect, surface->format, value);
}

Result BicubicScaler::ScaleToRgb(VideoDevice*, VideoResource* to, VideoResource* from,
                                 const FloatRect& toRect, const FloatRect& fromRect,
                                 const BlitParams&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result BicubicScaler::RunPcomStage(VideoDevice*, VideoResource* to, VideoResource* from,
                                   const FloatRect& toRect, const FloatRect& fromRect,
                                   const BlitParams&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

}  // namespace roz
