#pragma once

#include "standin/dx11_host.h"
#include "standin/dx9_host.h"

namespace roz {

// The library as hosts find it: its exported functions. Its settings stand in a file of the
// session's (SetAdapterSetting), which each device reads when it is made.
Dx9Host::InitFunctions FindInitFunctions(void* library);
Dx11Host::CreateFunction FindCreateFunction11(void* library);

void RemoveSettings();

// Draws and dispatches that a GPU has had.
u32 CountPasses(const FakeGpu&);

}  // namespace roz
