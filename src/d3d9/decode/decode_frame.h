#pragma once

#include "core/forward.h"
#include "core/root_object.h"
#include "platform/host/d3d9_ddi.h"

namespace roz {

// The host's calls for each picture.
HResult SetDecodeRenderTarget(HostDevice host, const D3DDDIARG_SETDECODERENDERTARGET* arguments);
HResult DecodeBeginFrame(HostDevice host, const D3DDDIARG_DECODEFRAME* arguments);
HResult DecodeExecute(HostDevice host, const D3DDDIARG_DECODEEXECUTE* arguments);
HResult DecodeEndFrame(HostDevice host, const D3DDDIARG_DECODEFRAME* arguments);

// Four decoder GUIDs switch HEVC decoding on and off for good: the system's registry remembers it
// for the next start of the library.
Result PersistHevcDecodeSwitch(VideoDevice* device, const Guid& guid);

}  // namespace roz
