#pragma once

#include "platform/host/d3d9_ddi.h"

// What the host asks of the library beside decoding and processing.
namespace roz {

// Both answer 1 when the request is left to the host.
u32 ColorFillResource(VideoDevice*, const HostFillArguments*, HostRequestStatus*);
u32 BltVideoResources(VideoDevice*, const HostBltArguments*, HostRequestStatus*);

u32 SupportsVideoSurfaceFormat(DeviceShell*, u32 format, u32 usage);
void QueryEscapeAdapterValue(VideoDevice*, const u32* in, u32* out);

}  // namespace roz
