#include "core/resource/underlay_registration.h"

#include "capability/manager/cap_core.h"
#include "capability/manager/cap_manager.h"
#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/registry/device_notification.h"
#include "core/registry/service_registry.h"
#include "core/resource/surface_notifier.h"
#include "core/resource/video_resource.h"

namespace roz {
namespace {

constexpr NotificationKind kKinds[] = {kNotifyUnderlayState, kNotifyUnderlayReset};

bool HearsNotifications(const VideoDevice& device) {
  return device.GetSettingValue(kSetting_EnableEventDispatcher) != 0 &&
         device.GetSettingValue(kSetting_EnableUnderlayEvents) != 0;
}

bool IsPermitted(VideoDevice* device) {
  CapManager* const manager = device->GetCapManager();
  CapCore* const core = manager != nullptr ? manager->GetCore() : nullptr;
  return core != nullptr && core->GetCurrentUnderlayRequest(device) != 0;
}

}  // namespace

void UnderlayRegistration::Register(VideoDevice* device) {
  if (HearsNotifications(*device)) {
    for (const NotificationKind kind : kKinds) AttachObject(this, device, kind);
  }
  state_ = IsPermitted(device) ? kUnderlayPermitted : kUnderlayRefused;
}

void UnderlayRegistration::Unregister(VideoDevice* device) {
  if (!HearsNotifications(*device)) return;
  for (const NotificationKind kind : kKinds) DetachObject(this, device, kind);
}

void UnderlayRegistration::Report(VideoDevice* device, VideoResource* resource, bool force) {
  if (!resource->IsUnderlayFormat()) return;
  if (state_ == reportedState_ && !force) return;
  if (state_ == kUnderlayNone) ROZ_LOG(kLogUnderlay);

  SurfaceNotifier* const notifier = device->shell->surfaceNotifier.get();
  if (notifier != nullptr && notifier->NotifySurface(device, resource, state_) == kResultOk) {
    reportedState_ = state_;
  }
}

void UnderlayRegistration::HandleNotification(DeviceNotification& notification) {
  if (notification.target == nullptr) return;
  if (notification.kind == kNotifyUnderlayState) state_ = notification.value;
  if (notification.kind == kNotifyUnderlayReset) state_ = reportedState_ = notification.value;
}

}  // namespace roz
