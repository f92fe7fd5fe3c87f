#pragma once

#include "platform/host/d3d9_ddi.h"

namespace roz {

VideoDevice* CreateDx9VideoDevice(HostDevice, DeviceShell*);
void DestroyDx9VideoDevice(VideoDevice*);

// Writes the decode, video-process and overlay entries into the host's device-function table.
void FillDx9DeviceFunctions(VideoDevice*, void** deviceFunctions);

}  // namespace roz
