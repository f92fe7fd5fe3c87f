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

// Opens a file of the administrator's in the system folder, or a dump, log or recording of the
// user's where the name says; null on failure.
std::FILE* OpenFile(const char* name, bool inSystemFolder, u32 flags);

}  // namespace roz
