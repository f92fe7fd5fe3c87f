#pragma once

#include "platform/host/d3d9_ddi.h"

namespace roz {

HResult SetDecodeRenderTarget(HostDevice, const D3DDDIARG_SETDECODERENDERTARGET*);
HResult DecodeBeginFrame(HostDevice, const D3DDDIARG_DECODEFRAME*);
HResult DecodeEndFrame(HostDevice, const D3DDDIARG_DECODEFRAME*);
HResult DecodeExecute(HostDevice, const D3DDDIARG_DECODEEXECUTE*);

}  // namespace roz
