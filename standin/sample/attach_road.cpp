#include <dlfcn.h>

#include <cstdio>
#include <initializer_list>

#include "platform/types.h"
#include "standin/sample/roads.h"

namespace roz {

bool RunAttachRoad(void* library) {
  for (const char* name : {"mmdllInitUMDFuncs", "RozDxxCreateDevice", "TZVideoCommandDispatcher"}) {
    if (dlsym(library, name) != nullptr) continue;
    std::printf("  %s is not exported\n", name);
    return false;
  }
  using InitFunctions = void (*)(const void* hostCallbacks, void* libraryFunctions);
  const auto initFunctions = reinterpret_cast<InitFunctions>(dlsym(library, "mmdllInitUMDFuncs"));
  const u32 hostCallbacks[52] = {sizeof(hostCallbacks)};
  u32 libraryFunctions[28] = {sizeof(libraryFunctions)};
  initFunctions(hostCallbacks, libraryFunctions);
  std::printf("  the library offers a table of %u bytes\n", libraryFunctions[0]);
  return libraryFunctions[0] == sizeof(libraryFunctions);
}

}  // namespace roz
