#pragma once

#include "platform/host/d3d11_ddi.h"

namespace roz {

// Creates the library's device for a Direct3D 11 host and hands out its functions.
extern "C" HResult RozDxxCreateDevice(const Dx11CreateDeviceArgs*, Dx11DeviceFunctionsOut*);

}  // namespace roz
