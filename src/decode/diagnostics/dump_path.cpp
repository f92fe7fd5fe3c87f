#include "decode/diagnostics/dump_path.h"

#include <algorithm>
#include <cstdarg>
#include <cstdio>

#include "core/device/device_shell.h"

namespace roz {

DumpPath::DumpPath(const char* format, ...) {
  const int folder = std::snprintf(text_, sizeof(text_), "%s", GetDumpFolder());
  const u32 length = std::min(u32(folder), u32(sizeof(text_)) - 1);
  std::va_list arguments;
  va_start(arguments, format);
  std::vsnprintf(text_ + length, sizeof(text_) - length, format, arguments);
  va_end(arguments);
}

}  // namespace roz
