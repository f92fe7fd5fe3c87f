#pragma once

#include <cstdio>
#include <string>
#include <utility>

#include "platform/types.h"

// Files that nobody but the user and the administrator can have made or changed: all from the
// folder down belongs to one of the two, others can't write there, and links aren't followed.
// Anything else fails with EPERM.
namespace roz::os {

struct GuardedFolder {
  GuardedFolder(std::string path, bool isSystems = false)
      : path(std::move(path)), isSystems(isSystems) {}

  std::string path;
  // Where only the administrator makes folders. Sandboxes that know nobody but the user show what
  // is root's as nobody's.
  bool isSystems;
};

// The path lies below the folder. It may be of the host's kind, "C:\log\a.txt": the drive doesn't
// count. With O_CREAT the folder and those on the way are made where they are missing.
i32 OpenGuarded(const GuardedFolder& folder, const char* path, i32 flags);  // -1 on failure

std::FILE* OpenGuardedFile(const GuardedFolder& folder, const char* path, const char* mode);

// Of a few megabytes at most. errno: 0 on success.
std::string ReadGuardedFile(const GuardedFolder& folder, const char* path);

}  // namespace roz::os
