#include "d3d9/overlay/overlay_entries.h"

#include "core/adapter/device_worker.h"
#include "core/device/device_shell.h"
#include "core/make.h"
#include "d3d9/device/dx9_video_device.h"
#include "d3d9/overlay/overlay9.h"
#include "d3d9/overlay/overlay_controller.h"
#include "platform/host/hresults.h"

namespace roz {
namespace {

constexpr HResult ToHResult(Result result) {
  if (result == kResultOk) return kHrOk;
  return result == kResultInvalid ? kHrInvalidArgument : kHrFail;
}

// An overlay that has outlived its device can't be used, nor deleted.
template <typename Arguments>
bool IsUsable(HostDevice host, const Arguments* arguments) {
  return host != 0 && arguments != nullptr && arguments->overlay != nullptr &&
         GetVideoDevice(host) != nullptr;
}

}  // namespace

HResult CreateOverlay(HostDevice host, D3DDDIARG_CREATEOVERLAY* arguments) {
  Dx9VideoDevice* const device = host != 0 ? GetVideoDevice(host) : nullptr;
  OverlayController* const controller =
      device != nullptr ? device->GetOverlayController() : nullptr;
  if (controller != nullptr && controller->overlayCount != 0) return kHrFail;
  if (device == nullptr || arguments == nullptr) return kHrInvalidArgument;
  arguments->overlay = nullptr;
  if (controller == nullptr) return kHrFail;

  std::unique_ptr<Overlay9> overlay = Make<Overlay9>(*device, *controller);
  if (overlay == nullptr) return kHrOutOfMemory;
  const Result result = overlay->Create(arguments->presentSource, arguments->info);
  if (result != kResultOk) return ToHResult(result);
  ++controller->overlayCount;
  arguments->overlay = overlay.release();
  return kHrOk;
}

HResult UpdateOverlay(HostDevice host, const D3DDDIARG_UPDATEOVERLAY* arguments) {
  if (!IsUsable(host, arguments)) return kHrInvalidArgument;
  return ToHResult(arguments->overlay->Update(arguments->info));
}

HResult FlipOverlay(HostDevice host, const D3DDDIARG_FLIPOVERLAY* arguments) {
  if (!IsUsable(host, arguments)) return kHrInvalidArgument;
  constexpr u32 kEvenField = 1, kOddField = 2;
  return ToHResult(arguments->overlay->Flip(arguments->hostResource, arguments->subResource,
                                            (arguments->flags & kEvenField) != 0,
                                            (arguments->flags & kOddField) != 0));
}

HResult DestroyOverlay(HostDevice host, const D3DDDIARG_DESTROYOVERLAY* arguments) {
  if (!IsUsable(host, arguments)) return kHrInvalidArgument;
  Dx9VideoDevice* const device = GetVideoDevice(host);
  device->shell->worker->StartJobQueue(device);
  --device->GetOverlayController()->overlayCount;
  const std::unique_ptr<Overlay9> overlay(arguments->overlay);
  return ToHResult(overlay->Close());
}

}  // namespace roz
