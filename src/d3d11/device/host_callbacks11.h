#pragma once

#include "platform/host/d3d11_ddi.h"

namespace roz {

// The callbacks of the host that created the last device. Optional ones may be null.
const HostCallbacks11& GetHostCallbacks11();

bool HasRequiredCallbacks(const HostCallbacks11&);  // the first twenty
void CaptureHostCallbacks(const HostCallbacks11&);

}  // namespace roz
