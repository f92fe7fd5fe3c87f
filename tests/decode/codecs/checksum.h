#pragma once

#include <span>

#include "platform/types.h"

namespace roz {

// FNV-1a, for data that is too long to stand in a test.
inline u32 GetChecksum(std::span<const u8> bytes) {
  u32 sum = 0x811C9DC5;
  for (u8 byte : bytes) sum = (sum ^ byte) * 0x01000193;
  return sum;
}

template <typename Record>
u32 GetChecksum(const Record& record) {
  return GetChecksum(std::span(reinterpret_cast<const u8*>(&record), sizeof(record)));
}

}  // namespace roz
