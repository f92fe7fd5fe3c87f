#pragma once

#include "platform/host/d3d9_ddi.h"

namespace roz {

// Answers the host's questions about decoders and processors.
HResult QueryShellVideoCaps(DeviceShell*, const VideoCapsRequest*);

}  // namespace roz
