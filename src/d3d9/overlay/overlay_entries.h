#pragma once

#include "platform/host/d3d9_ddi.h"

namespace roz {

HResult CreateOverlay(HostDevice, void* arguments);
HResult UpdateOverlay(HostDevice, const void* arguments);
HResult FlipOverlay(HostDevice, const void* arguments);
HResult GetOverlayColorControls(HostDevice, void* arguments);
HResult SetOverlayColorControls(HostDevice, const void* arguments);
HResult DestroyOverlay(HostDevice, const void* arguments);

}  // namespace roz
