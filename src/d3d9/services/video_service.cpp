#include "d3d9/services/video_service.h"

#include <algorithm>
#include <new>
#include <span>
#include <utility>

#include "capability/manager/cap_event_front_end.h"
#include "capability/manager/cap_manager.h"
#include "capability/manager/external_requests.h"
#include "core/adapter/device_worker.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/make.h"
#include "d3d9/resource/d3d_format.h"
#include "d3d9/resource/dx9_resource.h"
#include "gpu/family/gpu_family_caps.h"
#include "platform/host/hresults.h"
#include "vp/processor/extension_operation_handler.h"

namespace roz {
namespace {

constexpr u32 kNv12 = MakeFourCc("NV12");

template <typename Value>
HResult Answer(void* out, const Value& value) {
  *static_cast<Value*>(out) = value;
  return kHrOk;
}

// --- Feature states

struct FeatureStateRequest {
  u32 status, words4[3];
  u32 answers[5];  // of the family: flags, and which of them are valid
};

enum FeatureStateCommand : u32 { kAskCapManager = 0, kAskGpuFamily = 1 };

constexpr u32 kNotSupported = 0x80000002;

void ReportFamilyState(const GpuFamilyCaps* caps, FeatureStateRequest& request) {
  constexpr u32 kOn = 0x3, kExtra = 0x400;
  if (caps == nullptr || !caps->reportsFeatureState) {
    request.answers[0] = 0;
    request.answers[1] = 1;
    request.status = kNotSupported;
    return;
  }
  request.answers[0] = kOn | (caps->hasExtraFeatureState ? kExtra : 0);
  request.answers[1] = 7;
  request.status = 0;
}

}  // namespace

bool HasPrivateMarker(const D3DDDI_VIDEODESC& video) {
  return (video.sampleFormat & 0xFF) == 'd';  // no published sample format
}

bool ResolveKnownSurfaces(VideoDevice* device, const D3DDDIARG_VIDEOPROCESSBLT& blt, u32 first,
                          std::span<VideoResource*> surfaces) {
  if (blt.samples == nullptr && !surfaces.empty()) return false;
  for (u32 i = 0; i < surfaces.size(); ++i) {
    const DxvaVideoSample& sample = blt.samples[first + i];
    surfaces[i] = GetResourceFromHandles(device, sample.hostResource, sample.subResource);
  }
  return true;
}

std::unique_ptr<VideoResource* []> ResolveSourceSurfaces(VideoDevice* device,
                                                         const D3DDDIARG_VIDEOPROCESSBLT& blt) {
  if (blt.sampleCount > kMostSamples) return nullptr;
  std::unique_ptr<VideoResource*[]> surfaces(new (std::nothrow) VideoResource*[blt.sampleCount]);
  const std::span all(surfaces.get(), surfaces != nullptr ? blt.sampleCount : 0);
  const bool isKnown = surfaces != nullptr && ResolveKnownSurfaces(device, blt, 0, all) &&
                       std::ranges::find(all, nullptr) == all.end();
  return isKnown ? std::move(surfaces) : nullptr;
}

HResult VideoService::Query(ServiceQuery query, void* out, DeviceShell*, const void* input) {
  const auto isVisible = [&] {
    return HasPrivateMarker(*static_cast<const D3DDDI_VIDEODESC*>(input));
  };
  switch (query) {
    case ServiceQuery::DeviceGuidCount:
      return Answer(out, u32(isVisible()));
    case ServiceQuery::DeviceGuids:
      return isVisible() ? Answer(out, guid_) : kHrOk;
    case ServiceQuery::RenderTargetFormatCount:
    case ServiceQuery::SubStreamFormatCount:
      return Answer(out, u32(1));
    case ServiceQuery::RenderTargetFormats:
    case ServiceQuery::SubStreamFormats:
      return Answer(out, kNv12);
    case ServiceQuery::ProcessorCaps:
      return Answer(out,
                    DxvaProcessorCaps{.inputPool = 3, .pastSamples = 10, .outputFormat = kNv12});
    case ServiceQuery::ProcAmpRange:
      return Answer(out, DxvaValueRange{});
    case ServiceQuery::FilterPropertyRange:
      break;
  }
  return kHrInvalidArgument;
}

HResult FeatureCallbackService::Blt(VideoDevice* device, const D3DDDIARG_VIDEOPROCESSBLT* blt) {
  const Result result = HandleFeatureCallbackRequest(GetRequestBlock<void>(*blt), device, 0);
  return result == kResultOk ? kHrOk : kHrFail;
}

// --- Feature states

HResult FeatureStateService::Query(ServiceQuery query, void* out, DeviceShell* shell,
                                   const void* input) {
  if (query == ServiceQuery::ProcAmpRange) return kHrInvalidArgument;
  return VideoService::Query(query, out, shell, input);
}

HResult FeatureStateService::BeginFrame(VideoDevice* device) {
  device->shell->worker->RunPendingJobs(device);
  device->shell->capEvents->PauseEvents();
  return kHrOk;
}

HResult FeatureStateService::EndFrame(VideoDevice* device) {
  device->shell->worker->StartJobQueue(device);
  device->shell->capEvents->ResumeEvents();
  return kHrOk;
}

HResult FeatureStateService::Blt(VideoDevice* device, const D3DDDIARG_VIDEOPROCESSBLT* blt) {
  auto* const request = GetRequestBlock<FeatureStateRequest>(*blt);
  if (request == nullptr) return kHrOk;
  switch (blt->streamingFlags) {
    case kAskCapManager: {
      CapManager* const manager = device->GetCapManager();
      request->status =
          manager != nullptr ? manager->HandleFeatureStateRequest(request->answers) : kNotSupported;
      return kHrOk;
    }
    case kAskGpuFamily:
      ReportFamilyState(device->shell->familyCaps.get(), *request);
      return kHrOk;
    default:
      return kHrFail;
  }
}

// --- Video operations

VideoOperationService::VideoOperationService(const Guid& guid) : VideoService(guid) {}
VideoOperationService::~VideoOperationService() = default;

HResult VideoOperationService::Create(VideoDevice* device,
                                      const D3DDDIARG_CREATEVIDEOPROCESSDEVICE*) {
  if (handler_ != nullptr) ROZ_LOG(kLogVideoProcess);
  handler_ = Make<ExtensionOperationHandler>();
  return handler_ != nullptr ? kHrOk : kHrInvalidArgument;
}

HResult VideoOperationService::Destroy(VideoDevice* device) {
  if (handler_ != nullptr) handler_->ReleaseResources(device);
  handler_.reset();
  return kHrOk;
}

HResult VideoOperationService::Blt(VideoDevice* device, const D3DDDIARG_VIDEOPROCESSBLT* blt) {
  if (handler_ == nullptr) return kHrOutOfMemory;
  device->shell->worker->RunPendingJobs(device);
  const auto surfaces = ResolveSourceSurfaces(device, *blt);
  const bool isDone = surfaces != nullptr &&
                      handler_->Execute(device, blt->streamingFlags, blt->sampleCount,
                                        surfaces.get(), GetRequestBlock<u32>(*blt)) == kResultOk;
  device->shell->worker->StartJobQueue(device);
  return isDone ? kHrOk : kHrOutOfMemory;
}

}  // namespace roz
