#include "vp/processor/yuy2_input_converter.h"

#include "capability/manager/cap_manager.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "core/settings/pass_tuning.h"
#include "core/video/stream_desc.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/commands/command_writer.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/rounding.h"
#include "shader/operations/dispatch_rows.h"
#include "vp/convert/picture_converter.h"
#include "vp/steps/conversion_kernels.h"

namespace roz {

Yuy2InputConverter::Yuy2InputConverter() : planePass_(kConvertPackedToNv12) {}

Yuy2InputConverter::~Yuy2InputConverter() {
  if (scaler_ != nullptr) ROZ_LOG(kLogVideoProcess);
}

void Yuy2InputConverter::ReleaseResources(VideoDevice* device) {
  if (scaler_ != nullptr) scaler_->ReleaseResources(device);
  scaler_.reset();
  ReleaseCopies();
  planePass_.Release();
}

Result Yuy2InputConverter::ConvertStreams(VideoDevice* device, const StreamDesc& request) {
  constexpr u32 kFilter = 3;
  const FilterProfileScope scope(device, kFilter);
  const SampleDesc* const main = request.GetStream(request.mainIndex);
  const CapManager* const manager = device->GetCapManager();
  const bool isSupported =
      manager != nullptr && (manager->QuerySupportedFeature(FeatureId::Yuy2ToNv12) & 1) != 0;
  if (main == nullptr || main->surface == nullptr ||
      main->surface->format != ResourceFormat::YUY2 ||
      !Tune(*device, ROZ_TWEAK("ConvertYuy2Input"), isSupported)) {
    return kResultOk;
  }
  if (scaler_ == nullptr) scaler_ = CreatePictureConverter(*device);
  return scaler_ != nullptr ? SubstituteStreams(device, request, ResourceFormat::NV12)
                            : kResultFailed;
}

bool Yuy2InputConverter::NeedsCopy(const VideoDevice&, const VideoResource& picture,
                                   ResourceFormat) const {
  return picture.format == ResourceFormat::YUY2;
}

Result Yuy2InputConverter::ConvertPicture(VideoDevice* device, VideoResource* to,
                                          VideoResource* from) {
  SurfacePlanes *const planes = to->GetPlaneSet(kFrame), *const packed = from->GetPlaneSet(kFrame);
  if (planes == nullptr || packed == nullptr) return kResultFailed;
  const FloatRect rect = FloatRect::FromSize(from->width, from->height);
  return scaler_->ConvertYuy2ToNv12(device, planes->GetPlane(0), planes->GetPlane(1),
                                    packed->GetPlane(0), rect, rect, ConvertedLines::All, {});
}

Result Yuy2InputConverter::ConvertPlane(VideoDevice* device, SurfaceBase* from, SurfaceBase* to) {
  using enum SurfaceFormat;
  constexpr u32 kBlock = 32;  // pixels across and down for each group of threads
  const u32 width = from->GetWidthInFormat(R8) / 2, height = from->height;
  const u32 pitch = to->GetPitchInFormat(R32I);
  Result result =
      planePass_.SetGroups(device, DivideUp(width, kBlock), DivideUp(height, kBlock), 4, 16);
  if (result == kResultOk) {
    result = planePass_.SetConstants(device, {{0, from->GetPitchInFormat(RGBA32I)},
                                              {16, pitch},
                                              {20, pitch * to->height},
                                              {24, width},
                                              {28, height}});
  }
  if (result == kResultOk) result = planePass_.Run(device, {to, from});
  if (result == kResultOk) device->GetWriter(kEngineMain)->FinishFrame(device);
  return result;
}

}  // namespace roz
