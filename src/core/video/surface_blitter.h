#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

struct BlitParams {
  u32 flags = 0;  // 1 filter, scale; 2 rotate; 4 only copy; 0x10 downscale
  u32 rotation = 0, filterArgument = 0;
  VideoResource* weightTable = nullptr;
  const ColorConversionMatrix* matrix = nullptr;
};

// Copies, converts, scales, fills; no rectangle: the whole.
class SurfaceBlitter : public RootObject {
 public:
  Result CreateOperationTable(VideoDevice*);
  void ReleaseResources(VideoDevice*);
  Result BltWithFormats(VideoDevice*, VideoResource* to, VideoResource* from,
                        const FloatRect* toRect = nullptr, const FloatRect* fromRect = nullptr,
                        const BlitParams& = {});
  Result CopyRect(VideoDevice*, SurfacePlanes* to, SurfacePlanes* from,
                  const FloatRect* toRect = nullptr, const FloatRect* fromRect = nullptr,
                  const BlitParams& = {});
  Result ConvertSurfaceRect(VideoDevice*, SurfaceBase* to, SurfaceBase* from,
                            const FloatRect* toRect = nullptr, const FloatRect* fromRect = nullptr,
                            const BlitParams& = {});

  Result ColorFill(VideoDevice*, VideoResource*, u32 color, const FloatRect* = nullptr);
  Result ColorFillByFormat(VideoDevice*, VideoResource*, u32 color, const FloatRect&);
  Result FillPlaneRect(VideoDevice*, SurfaceBase*, u32 value, const FloatRect* = nullptr);

 protected:
  virtual Result BltFallback(VideoDevice*, VideoResource* to, VideoResource* from,
                             const FloatRect& toRect, const FloatRect& fromRect,
                             const BlitParams&) = 0;
  virtual Result ColorFillImpl(VideoDevice*, VideoResource*, u32 color,
                               const FloatRect&) = 0;  // kResultNotHandled: ColorFillByFormat
};

}  // namespace roz
