#include <algorithm>
#include <cstring>

#include "core/first_form.h"
#include "platform/types.h"

namespace roz {

// The host hands over its callbacks and gets the library's functions. Both tables begin with their
// size.
extern "C" [[gnu::visibility("default")]] void mmdllInitUMDFuncs(const void* hostCallbacks,
                                                                 u32* libraryFunctions) {
  ROZ_FIRST_FORM();
  if (hostCallbacks == nullptr || libraryFunctions == nullptr) return;
  constexpr u32 kTable[28] = {sizeof(kTable)};
  const u32 room = *libraryFunctions;
  *libraryFunctions = 0;
  std::memcpy(libraryFunctions, kTable, std::min<u32>(room, sizeof(kTable)));
}

}  // namespace roz
