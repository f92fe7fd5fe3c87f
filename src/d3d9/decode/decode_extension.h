#pragma once

#include "platform/host/d3d9_ddi.h"

namespace roz {

// Private requests of an application to its decoder, by function code.
HResult DecodeExtensionExecute(HostDevice host, const D3DDDIARG_DECODEEXTENSIONEXECUTE* arguments);

}  // namespace roz
