#include "platform/settings_text.h"

#include <strings.h>

#include <algorithm>
#include <charconv>

namespace roz::os {
namespace {

constexpr std::string_view kBlanks = " \t\r";

std::string_view Trim(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
  return text.substr(0, text.find_last_not_of(kBlanks) + 1);
}

bool IsSame(std::string_view left, std::string_view right) {
  return left.size() == right.size() && strncasecmp(left.data(), right.data(), left.size()) == 0;
}

bool Take(std::string_view* text, std::string_view beginning) {
  if (!IsSame(text->substr(0, beginning.size()), beginning)) return false;
  text->remove_prefix(beginning.size());
  return true;
}

// A text in quotation marks, in which a backslash stands before itself and before such marks.
bool TakeQuoted(std::string_view* text, std::string* out) {
  if (!Take(text, "\"")) return false;
  while (!text->empty()) {
    const char c = text->front();
    text->remove_prefix(1);
    if (c == '"') return true;
    if (c == '\\') {
      if (text->empty()) return false;
      *out += text->front();
      text->remove_prefix(1);
    } else {
      *out += c;
    }
  }
  return false;
}

// All of the text; false unless it is a hexadecimal number that fits.
template <typename T>
bool ReadHex(std::string_view text, T* out) {
  const char* const end = text.data() + text.size();
  const auto [behind, error] = std::from_chars(text.data(), end, *out, 16);
  return error == std::errc() && behind == end;
}

bool ReadBytes(std::string_view text, std::vector<u8>* out) {
  while (!text.empty()) {
    const size_t length = std::min(text.find(','), text.size());
    if (!ReadHex(Trim(text.substr(0, length)), &out->emplace_back())) return false;
    text.remove_prefix(std::min(length + 1, text.size()));
  }
  return true;
}

bool ReadValue(std::string_view line, RegistryValue* out) {
  if (!TakeQuoted(&line, &out->name)) return false;
  line = Trim(line);
  if (!Take(&line, "=")) return false;
  line = Trim(line);
  if (Take(&line, "dword:")) {
    u32 number = 0;
    if (!ReadHex(line, &number)) return false;
    const u8* const first = reinterpret_cast<const u8*>(&number);
    out->type = kRegistryNumber;
    out->data.assign(first, first + sizeof(number));
    return true;
  }
  if (Take(&line, "hex:")) {
    out->type = kRegistryBytes;
    return ReadBytes(line, &out->data);
  }
  std::string value;
  if (!TakeQuoted(&line, &value) || !line.empty()) return false;
  out->type = kRegistryText;
  out->data.assign(value.c_str(), value.c_str() + value.size() + 1);
  return true;
}

// Exports are of 16-bit characters, with a mark before them. No name of ours needs more than 7.
std::string ToBytes(std::string_view text) {
  std::string narrow;
  for (size_t i = 2; i + 1 < text.size(); i += 2) {
    narrow += text[i + 1] == 0 && u8(text[i]) < 0x80 ? text[i] : '?';
  }
  return narrow;
}

class Lines {
 public:
  explicit Lines(std::string_view text) : rest_(text) {}

  // Long values go on in the next line, after a backslash.
  bool Next(std::string* out) {
    out->clear();
    if (rest_.empty()) return false;
    for (bool goesOn = true; goesOn && !rest_.empty(); ++number) {
      const size_t length = std::min(rest_.find('\n'), rest_.size());
      std::string_view line = Trim(rest_.substr(0, length));
      rest_.remove_prefix(std::min(length + 1, rest_.size()));
      goesOn = line.ends_with('\\');
      if (goesOn) line.remove_suffix(1);
      *out += line;
    }
    return true;
  }

  u32 number = 0;  // of the last line

 private:
  std::string_view rest_;
};

}  // namespace

bool ReadSettingsKey(std::string_view text, std::string_view key,
                     std::vector<RegistryValue>* values, std::vector<u32>* malformedLines) {
  if (text.starts_with("\xFF\xFE")) {
    return ReadSettingsKey(ToBytes(text), key, values, malformedLines);
  }
  if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);

  bool isFound = false, isInKey = false;
  std::string buffer;
  for (Lines lines(text); lines.Next(&buffer);) {
    std::string_view line = buffer;
    if (Take(&line, "[")) {
      isInKey = Take(&line, "HKEY_LOCAL_MACHINE\\") && line.ends_with(']') &&
                IsSame(line.substr(0, line.size() - 1), key);
      isFound = isFound || isInKey;
    } else if (isInKey && !line.empty() && line[0] != ';') {
      RegistryValue value;
      if (ReadValue(line, &value)) {
        values->push_back(std::move(value));
      } else {
        malformedLines->push_back(lines.number);
      }
    }
  }
  return isFound;
}

}  // namespace roz::os
