#include "d3d9/video/video_process_entries.h"

#include <memory>

#include "core/make.h"
#include "d3d9/device/dx9_video_device.h"
#include "d3d9/services/service_factory.h"
#include "d3d9/services/video_service.h"
#include "platform/host/hresults.h"

namespace roz {
namespace {

// What the host holds in its hand.
struct VideoProcessHandle {
  std::unique_ptr<VideoService> service;
};

HResult CreateHandle(HostDevice hostDevice, const D3DDDIARG_CREATEVIDEOPROCESSDEVICE& arguments,
                     std::unique_ptr<VideoProcessHandle>* out) {
  auto handle = Make<VideoProcessHandle>();
  if (handle == nullptr) return kHrOutOfMemory;
  Dx9VideoDevice* const device = GetVideoDevice(hostDevice);
  if (device == nullptr) return kHrInvalidArgument;
  HResult result = CreateVideoProcessService(&handle->service, device->shell, *arguments.guid);
  if (result == kHrOk) result = handle->service->Create(device, &arguments);
  if (result == kHrOk) *out = std::move(handle);
  return result;
}

// Calls an operation of the service behind a handle.
template <typename... Parameters, typename... Arguments>
HResult Forward(HostDevice hostDevice, void* processor,
                HResult (VideoService::*operation)(VideoDevice*, Parameters...),
                Arguments... arguments) {
  const auto* const handle = static_cast<VideoProcessHandle*>(processor);
  if (hostDevice == 0 || handle == nullptr || handle->service == nullptr) return kHrInvalidArgument;
  Dx9VideoDevice* const device = GetVideoDevice(hostDevice);
  if (device == nullptr) return kHrInvalidArgument;
  return (handle->service.get()->*operation)(device, arguments...);
}

}  // namespace

HResult CreateVideoProcessDevice(HostDevice hostDevice,
                                 D3DDDIARG_CREATEVIDEOPROCESSDEVICE* arguments) {
  if (hostDevice == 0 || arguments == nullptr || arguments->guid == nullptr) {
    return kHrInvalidArgument;
  }
  std::unique_ptr<VideoProcessHandle> handle;
  const HResult result = CreateHandle(hostDevice, *arguments, &handle);
  arguments->processor = handle.release();
  return result;
}

HResult DestroyVideoProcessDevice(HostDevice hostDevice, void* processor) {
  if (hostDevice == 0 || processor == nullptr) return kHrInvalidArgument;
  // What the service holds belongs to the device: without it nobody can give that back.
  if (GetVideoDevice(hostDevice) == nullptr) return kHrInvalidArgument;
  const HResult result = Forward(hostDevice, processor, &VideoService::Destroy);
  delete static_cast<VideoProcessHandle*>(processor);
  return result;
}

HResult VideoProcessBeginFrame(HostDevice hostDevice, void* processor) {
  return Forward(hostDevice, processor, &VideoService::BeginFrame);
}

HResult VideoProcessEndFrame(HostDevice hostDevice,
                             const D3DDDIARG_VIDEOPROCESSENDFRAME* arguments) {
  if (arguments == nullptr) return kHrInvalidArgument;
  return Forward(hostDevice, arguments->processor, &VideoService::EndFrame);
}

HResult SetVideoProcessRenderTarget(HostDevice hostDevice,
                                    const D3DDDIARG_SETVIDEOPROCESSRENDERTARGET* arguments) {
  if (arguments == nullptr) return kHrInvalidArgument;
  return Forward(hostDevice, arguments->processor, &VideoService::SetRenderTarget, arguments);
}

HResult VideoProcessBlt(HostDevice hostDevice, const D3DDDIARG_VIDEOPROCESSBLT* arguments) {
  if (arguments == nullptr) return kHrInvalidArgument;
  return Forward(hostDevice, arguments->processor, &VideoService::Blt, arguments);
}

}  // namespace roz
