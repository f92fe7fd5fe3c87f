#pragma once

#include <cstdarg>
#include <cstddef>

namespace roz {

// std::snprintf and std::vsnprintf, but fractions have a point whatever the application's locale.
[[gnu::format(printf, 3, 4)]] int FormatText(char* out, size_t bytes, const char* format, ...);
int FormatTextList(char* out, size_t bytes, const char* format, std::va_list arguments);

}  // namespace roz
