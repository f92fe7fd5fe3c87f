#pragma once

#include <algorithm>
#include <string_view>

// Names of settings, keys and programs count the same in upper and lower case. strcasecmp goes by
// the application's locale, and in Turkish ones I and i are two letters.
namespace roz {

constexpr char ToLower(char c) { return c >= 'A' && c <= 'Z' ? char(c + ('a' - 'A')) : c; }

constexpr bool IsNameBefore(std::string_view left, std::string_view right) {
  return std::ranges::lexicographical_compare(left, right, {}, ToLower, ToLower);
}

constexpr bool IsSameName(std::string_view left, std::string_view right) {
  return std::ranges::equal(left, right, {}, ToLower, ToLower);
}

constexpr bool BeginsWithName(std::string_view text, std::string_view name) {
  return IsSameName(text.substr(0, name.size()), name);
}

}  // namespace roz
