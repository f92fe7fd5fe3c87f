#pragma once

#include "platform/host/d3d9_ddi.h"

namespace roz {

// Entries for the host. A device has one overlay at a time.
HResult CreateOverlay(HostDevice, D3DDDIARG_CREATEOVERLAY*);
HResult UpdateOverlay(HostDevice, const D3DDDIARG_UPDATEOVERLAY*);
HResult FlipOverlay(HostDevice, const D3DDDIARG_FLIPOVERLAY*);
HResult DestroyOverlay(HostDevice, const D3DDDIARG_DESTROYOVERLAY*);

// Both do their work, yet always answer that the arguments are wrong: hosts are used to it.
HResult GetOverlayColorControls(HostDevice, D3DDDIARG_OVERLAYCOLORCONTROLS*);
HResult SetOverlayColorControls(HostDevice, const D3DDDIARG_OVERLAYCOLORCONTROLS*);

}  // namespace roz
