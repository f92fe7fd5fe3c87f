#pragma once

#include "core/forward.h"
#include "core/registry/device_notification.h"

namespace roz {

void AttachObject(SlotTableBase*, VideoDevice* ownerOrNull,
                  RegistryKind);  // ServiceRegistry, under its mutex

void DetachObject(SlotTableBase*, VideoDevice* ownerOrNull, RegistryKind);

void PostDeviceRequest(DeviceNotification&);  // delivers now, on this thread

}  // namespace roz
