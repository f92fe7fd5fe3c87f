#include "core/os/files.h"

#include "core/first_form.h"

namespace roz {

std::FILE* OpenFile(const char* name, bool inSystemFolder, u32 flags) {
  ROZ_FIRST_FORM();
  return {};
}

void* LoadSystemLibrary(const char* name, const char* folder) {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
