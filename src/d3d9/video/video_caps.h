#pragma once

#include "platform/host/d3d9_ddi.h"

namespace roz {

// Answers the host's questions about decoders, processors and the overlay.
HResult QueryShellVideoCaps(DeviceShell*, const VideoCapsRequest*);

// Processors for a video, then the services that its private marker asks for. Without a list they
// are only counted.
HResult ListVideoProcessorGuids(Guid* outOrNull, u32* count, DeviceShell*, const D3DDDI_VIDEODESC&);

}  // namespace roz
