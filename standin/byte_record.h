#pragma once

#include <cstring>
#include <vector>

#include "platform/types.h"

namespace roz {

// Records as their publishers describe them: by the offset and width of each field. All other
// bytes are 0.
struct RecordField {
  u32 offset, width;
  u64 value;
};
using RecordFields = std::vector<RecordField>;

inline std::vector<u8> MakeRecord(u32 size, const RecordFields& fields,
                                  const RecordFields& changes = {}) {
  std::vector<u8> bytes(size);
  for (const RecordFields* list : {&fields, &changes}) {
    for (const RecordField& field : *list) {
      std::memcpy(&bytes.at(field.offset), &field.value, field.width);
    }
  }
  return bytes;
}

}  // namespace roz
