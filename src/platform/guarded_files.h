#pragma once

#include <cstdio>
#include <string>

#include "platform/types.h"

// Files that nobody but the user and the administrator can have made or changed: all from the
// folder down belongs to one of the two, others can't write there, and links aren't followed.
// Anything else fails with EPERM.
namespace roz::os {

// The path lies below the folder. It may be of the host's kind, "C:\log\a.txt": the drive doesn't
// count. With O_CREAT the folder and those on the way are made where they are missing.
i32 OpenGuarded(const std::string& folder, const char* path, i32 flags);  // -1 on failure

std::FILE* OpenGuardedFile(const std::string& folder, const char* path, const char* mode);

std::string ReadGuardedFile(const std::string& folder, const char* path);  // errno: 0 on success

}  // namespace roz::os
