#include "d3d11/resource/resource_entries11.h"

#include "d3d11/device/not_built_yet.h"

namespace roz {

void FillResourceFunctions(void** deviceFunctions) {
  for (u32 index = 1; index <= 10; ++index) SetEntry(deviceFunctions, index, NotBuiltYet);
  SetEntry(deviceFunctions, 13, NotBuiltYet);
}

}  // namespace roz
