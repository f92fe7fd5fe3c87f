#pragma once

#include "platform/host/d3d9_ddi.h"

namespace roz {

HResult CreateVideoProcessDevice(HostDevice, D3DDDIARG_CREATEVIDEOPROCESSDEVICE*);
HResult DestroyVideoProcessDevice(HostDevice, void* processor);
HResult VideoProcessBeginFrame(HostDevice, void* processor);
HResult VideoProcessEndFrame(HostDevice, const D3DDDIARG_VIDEOPROCESSENDFRAME*);
HResult SetVideoProcessRenderTarget(HostDevice, const D3DDDIARG_SETVIDEOPROCESSRENDERTARGET*);
HResult VideoProcessBlt(HostDevice, const D3DDDIARG_VIDEOPROCESSBLT*);

}  // namespace roz
