#pragma once

#include "platform/types.h"

#define ROZ_LOG(category) ::roz::LogEvent(::roz::HashFileName(__FILE_NAME__), __LINE__, category)

namespace roz {

void LogEvent(u32 fileId, u32 line, u32 category, u32 levelMask = 1);

constexpr u32 HashFileName(const char* name) {
  u32 hash = 2166136261u;
  for (; *name != 0; ++name) hash = (hash ^ u8(*name)) * 16777619u;
  return hash;
}

}  // namespace roz
