#pragma once

#include "platform/host/d3d9_ddi.h"

namespace roz {

// The host's callbacks as captured so far. Whoever calls one tests it for null first.
const HostCallbacks9& GetHostCallbacks();

// Hands over the host's callbacks and fills the library's function table, as far as its first word
// has room. A later call updates the callbacks; one that the host leaves out is kept.
extern "C" void mmdllInitUMDFuncs(HostCallbacks9* host, LibraryFunctions9* library);

}  // namespace roz
