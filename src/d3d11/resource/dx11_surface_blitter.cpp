#include "d3d11/resource/dx11_surface_blitter.h"

#include "core/first_form.h"

namespace roz {

Result Dx11SurfaceBlitter::BltFallback(VideoDevice*, VideoResource* to, VideoResource* from,
                                       const FloatRect& toRect, const FloatRect& fromRect,
                                       const BlitParams&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result Dx11SurfaceBlitter::ColorFillImpl(VideoDevice*, VideoResource*, u32 color,
                                         const FloatRect&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

}  // namespace roz
