#include "decode/codecs/dxva_mpeg_records.h"

#include <algorithm>

namespace roz {

Result ReadQuantizerMatrices(const u8* data, u32 size, QuantizerMatrices* matrices, bool isNew[2]) {
  // Two more matrices may follow, for chroma that no decoder here has.
  struct {
    u8 isNew[4];
    u16 values[2][64];
  } record;
  if (size < sizeof(record)) return kResultFailed;
  std::memcpy(&record, data, sizeof(record));
  for (u32 i = 0; i < 2; ++i) {
    if (record.isNew[i] == 0) continue;
    isNew[i] = true;
    std::ranges::transform(record.values[i], matrices->values[i], [](u16 v) { return u8(v); });
  }
  return kResultOk;
}

}  // namespace roz
