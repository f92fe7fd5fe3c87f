#include "core/format_text.h"

#include <locale.h>

#include <cstdio>

namespace roz {

int FormatText(char* out, size_t bytes, const char* format, ...) {
  std::va_list arguments;
  va_start(arguments, format);
  const int length = FormatTextList(out, bytes, format, arguments);
  va_end(arguments);
  return length;
}

int FormatTextList(char* out, size_t bytes, const char* format, std::va_list arguments) {
  static const locale_t plain = newlocale(LC_ALL_MASK, "C", nullptr);
  const locale_t before = uselocale(plain);  // of this thread only
  const int length = std::vsnprintf(out, bytes, format, arguments);
  uselocale(before);
  return length;
}

}  // namespace roz
