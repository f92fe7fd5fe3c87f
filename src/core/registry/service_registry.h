#pragma once

#include "core/forward.h"
#include "core/registry/device_notification.h"

namespace roz {

// The registry of the process: which objects want to hear of a kind of notification, and for which
// devices. One mutex guards it all; receivers are called under it.

void AttachObject(NotificationReceiver* object, VideoDevice* ownerOrNull, NotificationKind kind);
void DetachObject(NotificationReceiver* object, VideoDevice* ownerOrNull, NotificationKind kind);

// Delivers now, on this thread, to what is filed for the target. Without a target every object
// hears it once for each of its owners, with that owner as the target.
void PostDeviceRequest(DeviceNotification& notification);

}  // namespace roz
