#pragma once

#include <cstdio>

#include "platform/types.h"

namespace roz {

enum OpenFlags : u32 {
  kOpenWrite = 1,   // creates the file or empties it
  kOpenRead = 2,    // alone: the file must exist
  kOpenAppend = 4,  // starts at the end; with kOpenWrite keeps what is there
  kOpenRandom = 8   // a hint that the file will be read in no order
};

// Opens a dump, log or data file, in the system folder or where the name says; null on failure.
std::FILE* OpenFile(const char* name, bool inSystemFolder, u32 flags);

// Loads a library from the system folder only, or from the folder (with closing separator) that the
// caller trusts; null on failure.
void* LoadSystemLibrary(const char* name, const char* folder = nullptr);

}  // namespace roz
