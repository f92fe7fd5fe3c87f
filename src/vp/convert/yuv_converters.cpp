#include "vp/convert/yuv_converters.h"

#include "core/device/video_device.h"
#include "core/resource/video_resource.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/operations/scaling_draws.h"
#include "vp/kernels/conversion_kernels.h"
#include "vp/picture_size.h"

namespace roz {

void ShaderYuvConverter::ReleaseResources(VideoDevice* device) {
  if (weights_ != nullptr) device->DestroyResource(weights_);
  weights_ = nullptr;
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
    return RunShaderOp43B(device, target->GetPlane(0), source->GetPlane(0), source->GetPlane(1),
                          source->GetPlane(2), toRect, fromRect, 0);
  }
  if (!needsTable) return helper_.Execute(device, to, from, toRect, fromRect);
  if (weights_ == nullptr) {
    const Result result = CreateCubicWeightTexture(device, &weights_);
    if (result != kResultOk) {
      ReleaseResources(device);
      return result;
    }
  }
  return RunShaderOp49(device, target->GetPlane(0), source->GetPlane(0), source->GetPlane(1),
                       GetFramePlane(weights_, 0), toRect, fromRect, 0);
}

Result Nv12ToYuy2Converter::Execute(VideoDevice* device, VideoResource* to, VideoResource* from,
                                    const FloatRect& toRect, const FloatRect& fromRect) {
  if (from->format != ResourceFormat::NV12 || to->format != ResourceFormat::YUY2) {
    return RenderHelperFilter().Execute(device, to, from, toRect, fromRect);
  }
  SurfacePlanes* const source = from->GetPlaneSet(kFrame);
  return LaunchNv12ToYuy2Conversion(device, GetFramePlane(to, 0), source->GetPlane(0),
                                    source->GetPlane(1), toRect, fromRect);
}

}  // namespace roz
