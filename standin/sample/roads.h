#pragma once

namespace roz {

// The roads of the sample session. Each gets the loaded library and says whether all went as a
// host expects; it prints what the stand-ins saw.

// The library answers its host's first call.
bool RunAttachRoad(void* library);

}  // namespace roz
