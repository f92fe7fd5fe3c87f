#pragma once

#include "standin/dx11_host.h"
#include "standin/dx9_host.h"

namespace roz {

// The library as hosts find it: its exported functions, and a file with the settings that a road
// needs. Each device reads that file when it is made.
Dx9Host::InitFunctions FindInitFunctions(void* library);
Dx11Host::CreateFunction FindCreateFunction11(void* library);

// Replaces the settings of the adapter. `lines` are values as they stand in such files.
bool WriteSettings(GpuVariant variant, const char* lines = "");
void RemoveSettings();

}  // namespace roz
