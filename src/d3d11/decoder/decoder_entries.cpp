#include "d3d11/decoder/decoder_entries.h"

#include <initializer_list>

#include "d3d11/device/not_built_yet.h"

namespace roz {

void FillDecoderFunctions(const VideoFunctionTables& tables) {
  for (u32 index = 0; index <= 6; ++index) SetEntry(tables.video, index, NotBuiltYet);
  for (u32 index = 8; index <= 13; ++index) SetEntry(tables.video, index, NotBuiltYet);
  SetEntry(tables.video, 77, NotBuiltYet);
  for (const u32 index : {0, 1, 3, 4}) SetEntry(tables.laterA, index, NotBuiltYet);
  for (const u32 index : {2, 3}) SetEntry(tables.laterB, index, NotBuiltYet);
}

}  // namespace roz
