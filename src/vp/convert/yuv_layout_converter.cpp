#include "vp/convert/yuv_layout_converter.h"

#include "core/device/video_device.h"
#include "core/video/picture_place.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/operations/scaling_draws.h"
#include "vp/picture_size.h"

namespace roz {

Result YuvLayoutConverter::Execute(VideoDevice* device, VideoResource* to, VideoResource* from,
                                   const FloatRect& toRect, const FloatRect& fromRect) {
  SurfacePlanes* const target = to->GetPlaneSet(kFrame);
  SurfacePlanes* const source = from->GetPlaneSet(kFrame);
  if (target == nullptr || source == nullptr) return kResultFailed;
  const FilterProfileScope scope(device, 33);
  SurfaceBase* const output = target->GetPlane(0);
  SurfaceBase* const input = source->GetPlane(0);
  const bool isMidSized = IsMidSizedPicture(from->width, from->height);
  switch (from->format) {
    case ResourceFormat::NV12: {
      SurfaceBase* const chroma = source->GetPlane(1);
      if (to->format == ResourceFormat::YV12) {
        SurfaceBase *const first = target->GetPlane(1), *const second = target->GetPlane(2);
        if (first == nullptr || second == nullptr || chroma == nullptr) return kResultFailed;
        const Result result =
            device->surfaceBlitter->ConvertSurfaceRect(device, output, input, &toRect, &fromRect);
        const PicturePlace place = PicturePlace{fromRect, toRect}.OnPlanes(*chroma, *first);
        return result == kResultOk
                   ? SplitChroma(device, first, second, chroma, place.to, place.from, 0)
                   : result;
      }
      if (to->format == ResourceFormat::YUY2) {
        return ConvertNv12ToYuy2(device, output, input, chroma, toRect, fromRect, 0);
      }
      return isMidSized ? ConvertNv12ToRgb(device, output, input, chroma, toRect, fromRect, 0)
                        : ConvertNv12ToRgbFourTaps(device, filter_, output, input, chroma, toRect,
                                                   fromRect, 0);
    }
    case ResourceFormat::YUY2:
      return ConvertYuy2ToRgb(device, output, input, toRect, fromRect, 0);
    case ResourceFormat::UYVY:
      return ConvertUyvyToRgb(device, output, input, toRect, fromRect, 0);
    case ResourceFormat::YV12: {
      SurfaceBase *const first = source->GetPlane(1), *const second = source->GetPlane(2);
      return isMidSized
                 ? ConvertYv12ToRgb(device, output, input, first, second, toRect, fromRect, 0)
                 : ConvertYv12ToRgbFourTaps(device, filter_, output, input, first, second, toRect,
                                            fromRect, 0);
    }
    default:
      return kResultFailed;
  }
}

}  // namespace roz
