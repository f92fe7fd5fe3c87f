#include "d3d9/device/host_boundary.h"

#include <algorithm>
#include <cstring>

#include "core/adapter/device_worker.h"
#include "core/device/device_shell.h"
#include "core/make.h"
#include "d3d9/device/dx9_video_device.h"
#include "d3d9/device/host_requests.h"
#include "d3d9/resource/resource_entries.h"
#include "d3d9/video/video_caps.h"

namespace roz {
namespace {

using OverlayCall = HostCallbacks9::OverlayCall;
constexpr OverlayCall HostCallbacks9::*kOverlayEntries[] = {
    &HostCallbacks9::createOverlay, &HostCallbacks9::destroyOverlay, &HostCallbacks9::updateOverlay,
    &HostCallbacks9::flipOverlay};

HostCallbacks9 captured = {};

template <typename Callback>
void KeepIfSet(Callback HostCallbacks9::*entry, const HostCallbacks9& host) {
  if (host.*entry != nullptr) captured.*entry = host.*entry;
}

// Stands in the host's own table for one of its overlay callbacks.
template <u32 index>
u32 ForwardOverlayCall(HostDevice device, void* block) {
  const OverlayCall call = captured.*kOverlayEntries[index];
  return call != nullptr ? call(device, block) : kHostNotImplemented;
}

constexpr OverlayCall kOverlayForwarders[] = {ForwardOverlayCall<0>, ForwardOverlayCall<1>,
                                              ForwardOverlayCall<2>, ForwardOverlayCall<3>};

void ReplaceOverlayEntries(HostCallbacks9& host) {
  for (u32 i = 0; i < std::size(kOverlayEntries); ++i) {
    OverlayCall& entry = host.*kOverlayEntries[i];
    // A table that comes a second time already holds the forwarder, which must not call itself.
    if (entry == nullptr || entry == kOverlayForwarders[i]) continue;
    captured.*kOverlayEntries[i] = entry;
    entry = kOverlayForwarders[i];
  }
}

void CaptureCallbacks(const HostCallbacks9& host) {
  using H = HostCallbacks9;
  captured.getDevice = host.getDevice;
  captured.setState = host.setState;
  captured.escape = host.escape;
  captured.queryState = host.queryState;

  KeepIfSet(&H::createResource, host);
  KeepIfSet(&H::destroyResource, host);
  KeepIfSet(&H::lockResource, host);
  KeepIfSet(&H::unlockResource, host);
  KeepIfSet(&H::colorFill, host);
  KeepIfSet(&H::blt, host);
  KeepIfSet(&H::queryResource, host);
  KeepIfSet(&H::updateResourceInfo, host);
  KeepIfSet(&H::reserveCommandSpace, host);
  KeepIfSet(&H::releaseCommandSpace, host);
  KeepIfSet(&H::addPatchLocation, host);
  KeepIfSet(&H::commitCommandWords, host);
  KeepIfSet(&H::createEngineContext, host);
  KeepIfSet(&H::destroyEngineContext, host);
  KeepIfSet(&H::createFence, host);
  KeepIfSet(&H::destroyFence, host);
  KeepIfSet(&H::waitFence, host);
  KeepIfSet(&H::resourceControl, host);
  KeepIfSet(&H::addPatchLocationEx, host);
  KeepIfSet(&H::getCommandSpaceSize, host);
  KeepIfSet(&H::notifyResourceAccess, host);
  KeepIfSet(&H::addPatchLocationPair, host);
  KeepIfSet(&H::createEngineContextEx, host);
  KeepIfSet(&H::composeRects, host);
  KeepIfSet(&H::setContextEntries, host);

  if (host.destroyEngineContext != nullptr) captured.signalFence = host.signalFence;
  if (host.queryContextInfo != nullptr) {
    captured.queryContextInfo = host.queryContextInfo;
    captured.registerEngineId = host.registerEngineId;
    captured.releaseEngineId = host.releaseEngineId;
  }
}

DeviceShell* CreateDeviceShell(void* ignored, const u8* creationArguments,
                               const AdapterInformationHolder* holder) {
  std::unique_ptr<DeviceShell> shell = holder != nullptr ? Make<DeviceShell>() : nullptr;
  if (shell == nullptr) return nullptr;
  if (shell->Initialize(creationArguments, holder->adapterInformation) == kResultOk) {
    return shell.release();
  }
  shell->Teardown();
  return nullptr;
}

void DestroyDeviceShell(DeviceShell* shell) {
  if (shell == nullptr) return;
  shell->Teardown();
  delete shell;
}

u32 DoNothing(void*, void*, void*) { return 0; }
u32 Accept(void*, void*, void*) { return 1; }

constexpr LibraryFunctions9 kLibraryFunctions = {
    .size = sizeof(LibraryFunctions9),
    .createDeviceShell = CreateDeviceShell,
    .destroyDeviceShell = DestroyDeviceShell,
    .queryShellVideoCaps = QueryShellVideoCaps,
    .fillDeviceFunctions = FillDx9DeviceFunctions,
    .createResource = CreateResourceWrapper,
    .destroyResource = DestroyResourceWrapper,
    .supportsSurfaceFormat = SupportsVideoSurfaceFormat,
    .lockResource = LockResourceWrapper,
    .unlockResource = UnlockResourceWrapper,
    .createVideoDevice = CreateDx9VideoDevice,
    .destroyVideoDevice = DestroyDx9VideoDevice,
    .noOperation = DoNothing,
    .getSupportedEvents = GetSupportedEvents,
    .notifyHostEvent = NotifyHostEvent,
    .colorFill = ColorFillResource,
    .blt = BltVideoResources,
    .accept = Accept,
    .queryEscapeAdapterValue = QueryEscapeAdapterValue,
    .setResourceAllocationSize = SetResourceAllocationSize,
};

}  // namespace

const HostCallbacks9& GetHostCallbacks() { return captured; }

extern "C" [[gnu::visibility("default")]] void mmdllInitUMDFuncs(HostCallbacks9* host,
                                                                 LibraryFunctions9* library) {
  if (host == nullptr || library == nullptr) return;
  CaptureCallbacks(*host);
  ReplaceOverlayEntries(*host);

  const u32 room = library->size;
  library->size = 0;
  std::memcpy(library, &kLibraryFunctions, std::min<u32>(room, sizeof(kLibraryFunctions)));
}

}  // namespace roz
