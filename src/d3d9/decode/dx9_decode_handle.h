#pragma once

#include "platform/host/d3d9_ddi.h"

namespace roz {

HResult CreateDecodeDevice(HostDevice, D3DDDIARG_CREATEDECODEDEVICE*);
HResult DestroyDecodeDevice(HostDevice, void* decoder);

}  // namespace roz
