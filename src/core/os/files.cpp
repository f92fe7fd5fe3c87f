#include "core/os/files.h"

#include <string>

#include "platform/os.h"

namespace roz {
namespace {

std::FILE* OpenExistingOrNew(const char* path) {
  std::FILE* const file = os::OpenFile(path, "r+b");
  return file != nullptr ? file : os::OpenFile(path, "w+b");
}

}  // namespace

std::FILE* OpenFile(const char* name, bool inSystemFolder, u32 flags) {
  std::string path;
  if (inSystemFolder) {
    path = os::GetSystemFolder();
    if (path.empty()) return nullptr;
  }
  path += name;

  std::FILE* file = nullptr;
  if ((flags & kOpenWrite) == 0) {
    file = os::OpenFile(path.c_str(), "rb");
  } else if ((flags & kOpenAppend) != 0) {
    file = OpenExistingOrNew(path.c_str());
  } else {
    file = os::OpenFile(path.c_str(), (flags & kOpenRead) != 0 ? "w+b" : "wb");
  }
  if (file != nullptr && (flags & kOpenAppend) != 0) std::fseek(file, 0, SEEK_END);
  return file;
}

}  // namespace roz
