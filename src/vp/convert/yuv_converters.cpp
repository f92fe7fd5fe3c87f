#include "vp/convert/yuv_converters.h"

#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/operations/scaling_draws.h"
#include "vp/picture_size.h"
#include "vp/scale/filter_table.h"
#include "vp/steps/conversion_kernels.h"

namespace roz {

void ShaderYuvConverter::ReleaseResources(VideoDevice*) {
  weights_.Release();
  hasWeights_ = false;
}

Result ShaderYuvConverter::Execute(VideoDevice* device, VideoResource* to, VideoResource* from,
                                   const FloatRect& toRect, const FloatRect& fromRect) {
  const FilterProfileScope scope(device, 36);
  const bool isFromNv12 = from->format == ResourceFormat::NV12;
  const bool needsTable = isFromNv12 && to->format != ResourceFormat::YV12 &&
                          to->format != ResourceFormat::YUY2 &&
                          !IsMidSizedPicture(from->width, from->height);
  SurfacePlanes* const target = to->GetPlaneSet(kFrame);
  SurfacePlanes* const source = from->GetPlaneSet(kFrame);
  if (target == nullptr || source == nullptr) return kResultFailed;
  if (from->format == ResourceFormat::YV12) {
    return ConvertYv12ToRgb(device, target->GetPlane(0), source->GetPlane(0), source->GetPlane(1),
                            source->GetPlane(2), toRect, fromRect, 0);
  }
  if (!needsTable) return helper_.Execute(device, to, from, toRect, fromRect);
  if (!hasWeights_) {
    const Result result = FillCubicFilterTable(device, &weights_);
    if (result != kResultOk) return result;
    hasWeights_ = true;
  }
  return ConvertNv12ToRgbCubic(device, target->GetPlane(0), source->GetPlane(0),
                               source->GetPlane(1), weights_.GetPlane(), toRect, fromRect, 0);
}

Result Nv12ToYuy2Converter::Execute(VideoDevice* device, VideoResource* to, VideoResource* from,
                                    const FloatRect& toRect, const FloatRect& fromRect) {
  if (from->format != ResourceFormat::NV12 || to->format != ResourceFormat::YUY2) {
    return YuvLayoutConverter().Execute(device, to, from, toRect, fromRect);
  }
  SurfacePlanes* const source = from->GetPlaneSet(kFrame);
  return LaunchNv12ToYuy2Conversion(device, GetFramePlane(to, 0), source->GetPlane(0),
                                    source->GetPlane(1), toRect, fromRect);
}

}  // namespace roz
