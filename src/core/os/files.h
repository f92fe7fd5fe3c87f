#pragma once

#include <cstdio>

#include "platform/types.h"

namespace roz {

enum OpenFlags : u32 { kOpenWrite = 1, kOpenRead = 2, kOpenAppend = 4, kOpenRandom = 8 };

std::FILE* OpenFile(const char* name, bool inSystemFolder, u32 flags);

void* LoadSystemLibrary(const char* name, const char* folder = nullptr);

}  // namespace roz
