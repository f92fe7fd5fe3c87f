#pragma once

#include "platform/host/d3d9_ddi.h"

namespace roz {

HResult DecodeExtensionExecute(HostDevice, const D3DDDIARG_DECODEEXTENSIONEXECUTE*);

}  // namespace roz
