#pragma once

#include "core/os/os_mutex.h"

namespace roz {

// Process-wide work: the first attach opens the trace logger, the last detach lets it report and
// closes it. Loading and unloading the library count as one pair, also in a program that has the
// library linked in; a test that wants to see the reports calls DetachLibrary, then AttachLibrary.
void AttachLibrary();
void DetachLibrary();

// Guard what all devices of the process share.
OsMutex& LogConfigMutex();
OsMutex& ExternalCallbackMutex();  // the feature callback of the capability manager

}  // namespace roz
