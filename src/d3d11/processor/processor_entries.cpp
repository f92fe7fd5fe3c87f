#include "d3d11/processor/processor_entries.h"

#include <initializer_list>

#include "d3d11/device/not_built_yet.h"

namespace roz {

void FillProcessorFunctions(const VideoFunctionTables& tables) {
  for (u32 index = 15; index <= 57; ++index) {
    const bool isPrivateSize = index == 22 || index == 48 || index == 51 || index == 54;
    if (!isPrivateSize) SetEntry(tables.video, index, NotBuiltYet);
  }
  SetEntry(tables.video, 79, NotBuiltYet);
  for (const u32 index : {2, 5, 6, 7, 8, 9}) SetEntry(tables.laterA, index, NotBuiltYet);
  for (const u32 index : {0, 1}) SetEntry(tables.laterB, index, NotBuiltYet);
}

}  // namespace roz
