#pragma once

#include "platform/types.h"

namespace roz {

// Tables of functions that the host calls by their published places.
template <typename Function>
void SetEntry(void** table, u32 index, Function* function) {
  table[index] = reinterpret_cast<void*>(function);
}

struct VideoFunctionTables {
  void **video, **laterA, **laterB;
};

}  // namespace roz
