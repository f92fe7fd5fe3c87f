#include "vp/legacy/yuy2_input_converter.h"

#include "capability/manager/cap_manager.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/resource/video_resource.h"
#include "core/video/stream_desc.h"
#include "core/video/surface_blitter.h"
#include "diagnostics/profile_scopes.h"
#include "gpu/commands/command_writer.h"
#include "gpu/family/gpu_family_factory.h"
#include "gpu/surfaces/surface_base.h"
#include "shader/operations/dispatch_rows.h"
#include "shader/passes/pass_tuning.h"
#include "vp/convert/bicubic_scaler.h"
#include "vp/kernels/conversion_kernels.h"

namespace roz {

Yuy2InputConverter::Yuy2InputConverter() : planePass_(kShaderOp104) {}

Yuy2InputConverter::~Yuy2InputConverter() {
  if (!copies_.empty()) ROZ_LOG(kLogVideoProcess);
}

void Yuy2InputConverter::ReleaseResources(VideoDevice* device) {
  if (scaler_ != nullptr) scaler_->ReleaseResources(device);
  scaler_.reset();
  copies_.clear();
  replacedCount_ = 0;
  planePass_.Release();
}

Result Yuy2InputConverter::CreateResources(VideoDevice* device, const VideoResource& like,
                                           u32 count) {
  if (scaler_ == nullptr) scaler_ = device->shell->factory->CreateBicubicScaler(device);
  if (scaler_ == nullptr) return kResultFailed;
  if (copies_.size() != count) copies_ = std::vector<Copy>(count);
  for (Copy& copy : copies_) {
    const Result result =
        copy.picture.Ensure(device, like.width, like.height, ResourceFormat::NV12, {.heapType = 5});
    if (result != kResultOk) return result;
  }
  return kResultOk;
}

Result Yuy2InputConverter::ConvertStreams(VideoDevice* device, const StreamDesc& request) {
  constexpr u32 kFilter = 3;
  const FilterProfileScope scope(device, kFilter);
  replacedCount_ = 0;
  const SampleDesc* const main = request.GetStream(request.mainIndex);
  const CapManager* const manager = device->GetCapManager();
  const bool isSupported =
      manager != nullptr && (manager->QuerySupportedFeature(FeatureId::Yuy2ToNv12) & 1) != 0;
  if (main == nullptr || main->surface == nullptr ||
      main->surface->format != ResourceFormat::YUY2 ||
      !Tune(*device, ROZ_TWEAK("ConvertYuy2Input"), isSupported)) {
    return kResultOk;
  }

  Result result = CreateResources(device, *main->surface, request.streamCount);
  for (u32 i = 0; i < request.streamCount && result == kResultOk; ++i) {
    VideoResource* const from = request.streams[i]->surface;
    SurfacePlanes* const to = copies_[i].picture.Get()->GetPlaneSet(kFrame);
    SurfacePlanes* const packed = from != nullptr ? from->GetPlaneSet(kFrame) : nullptr;
    if (to == nullptr || packed == nullptr) return kResultFailed;
    const FloatRect rect = FloatRect::FromSize(from->width, from->height);
    result = scaler_->RenderSecondary(device, to->GetPlane(0), to->GetPlane(1), packed->GetPlane(0),
                                      rect, rect, ConvertedLines::All, {});
  }
  if (result != kResultOk) return result;

  for (u32 i = 0; i < request.streamCount; ++i) {
    copies_[i].replaced = request.streams[i]->surface;
    request.streams[i]->surface = copies_[i].picture.Get();
  }
  replacedCount_ = request.streamCount;
  return kResultOk;
}

void Yuy2InputConverter::RestoreStreams(const StreamDesc& request) {
  for (u32 i = 0; i < replacedCount_ && i < request.streamCount; ++i) {
    request.streams[i]->surface = copies_[i].replaced;
  }
  replacedCount_ = 0;
}

Result Yuy2InputConverter::ConvertPlane(VideoDevice* device, SurfaceBase* from, SurfaceBase* to) {
  using enum SurfaceFormat;
  constexpr u32 kBlock = 32;  // pixels across and down for each group of threads
  const u32 width = from->GetWidthInFormat(R8) / 2, height = from->height;
  const u32 pitch = to->GetPitchInFormat(R32I);
  Result result = planePass_.SetGroups(device, (width + kBlock - 1) / kBlock,
                                       (height + kBlock - 1) / kBlock, 4, 16);
  if (result == kResultOk) {
    result = planePass_.SetConstants(device, {{0, from->GetPitchInFormat(RGBA32I)},
                                              {16, pitch},
                                              {20, pitch * to->height},
                                              {24, width},
                                              {28, height}});
  }
  if (result == kResultOk) result = planePass_.Run(device, {to, from});
  if (result == kResultOk) device->GetAuxObject(kEngineMain)->FinishFrame(device);
  return result;
}

}  // namespace roz
