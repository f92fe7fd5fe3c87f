#include "platform/settings_text.h"

#include <algorithm>
#include <charconv>
#include <map>

#include "platform/plain_names.h"

namespace roz::os {
namespace {

constexpr std::string_view kBlanks = " \t\r";

std::string_view Trim(std::string_view text) {
  text.remove_prefix(std::min(text.find_first_not_of(kBlanks), text.size()));
  return text.substr(0, text.find_last_not_of(kBlanks) + 1);
}

bool Take(std::string_view* text, std::string_view beginning) {
  if (!BeginsWithName(*text, beginning)) return false;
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

class Lines {
 public:
  explicit Lines(std::string_view text) : rest_(text) {}

  bool Next(std::string_view* out) {
    if (rest_.empty()) return false;
    const size_t length = std::min(rest_.find('\n'), rest_.size());
    *out = Trim(rest_.substr(0, length));
    rest_.remove_prefix(std::min(length + 1, rest_.size()));
    ++number;
    return true;
  }

  u32 number = 0;  // of the last line

 private:
  std::string_view rest_;
};

bool ReadByteList(std::string_view text, std::vector<u8>* out) {
  while (!text.empty()) {
    const size_t length = std::min(text.find(','), text.size());
    if (!ReadHex(Trim(text.substr(0, length)), &out->emplace_back())) return false;
    text.remove_prefix(std::min(length + 1, text.size()));
  }
  return true;
}

// Many bytes go on in the next line, after a backslash. What isn't bytes stays for the caller.
bool ReadBytes(std::string_view text, Lines* lines, std::vector<u8>* out) {
  Lines ahead = *lines;
  bool goesOn = true;
  do {
    goesOn = text.ends_with('\\');
    if (goesOn) text.remove_suffix(1);
    if (!ReadByteList(text, out)) return false;
    *lines = ahead;
  } while (goesOn && ahead.Next(&text));
  return true;
}

// Of 16-bit characters. No name of ours needs more than 7.
std::string Narrow(std::string_view text) {
  std::string narrow;
  for (size_t i = 0; i + 1 < text.size(); i += 2) {
    narrow += text[i + 1] == 0 && u8(text[i]) < 0x80 ? text[i] : '?';
  }
  return narrow;
}

// "hex:", or "hex(2):" with another type.
bool TakeBytesType(std::string_view* line, u32* type) {
  *type = kRegistryBytes;
  if (!Take(line, "hex")) return false;
  if (Take(line, "(")) {
    const size_t end = line->find(')');
    if (end == line->npos || !ReadHex(line->substr(0, end), type)) return false;
    line->remove_prefix(end + 1);
  }
  return Take(line, ":") && *type >= kRegistryText && *type <= kRegistryNumber;
}

// What follows the name.
bool ReadData(std::string_view line, Lines* lines, RegistryValue* out) {
  if (Take(&line, "dword:")) {
    u32 number = 0;
    if (!ReadHex(line, &number)) return false;
    const u8* const first = reinterpret_cast<const u8*>(&number);
    out->type = kRegistryNumber;
    out->data.assign(first, first + sizeof(number));
    return true;
  }
  if (line.starts_with('"')) {
    std::string value;
    out->type = kRegistryText;
    if (!TakeQuoted(&line, &value) || !line.empty()) return false;
    out->data.assign(value.c_str(), value.c_str() + value.size() + 1);
    return true;
  }
  if (!TakeBytesType(&line, &out->type) || !ReadBytes(line, lines, &out->data)) return false;
  const bool isText = out->type == kRegistryText || out->type == kRegistryExpandText;
  if (isText && out->data.size() > 1 && out->data[1] == 0) {  // of 16-bit characters
    const char* const first = reinterpret_cast<const char*>(out->data.data());
    const std::string narrow = Narrow({first, out->data.size()});
    out->data.assign(narrow.begin(), narrow.end());
  }
  return true;
}

// How many values there were when a name was last taken back: of those, its own don't count.
using TakenBack = std::map<std::string, size_t, decltype(&IsNameBefore)>;

// A value, or a minus that takes earlier ones back.
bool ReadValue(std::string_view line, Lines* lines, std::vector<RegistryValue>* values,
               TakenBack* takenBack) {
  RegistryValue value;
  if (!TakeQuoted(&line, &value.name)) return false;
  line = Trim(line);
  if (!Take(&line, "=")) return false;
  line = Trim(line);
  if (line == "-") {
    (*takenBack)[value.name] = values->size();
    return true;
  }
  if (!ReadData(line, lines, &value)) return false;
  values->push_back(std::move(value));
  return true;
}

// Whether the key is the other one or stands below it.
bool IsWithin(std::string_view key, std::string_view other) {
  return BeginsWithName(key, other) && (key.size() == other.size() || key[other.size()] == '\\');
}

}  // namespace

bool ReadSettingsKey(std::string_view text, std::string_view key,
                     std::vector<RegistryValue>* values, std::vector<u32>* malformedLines) {
  if (text.starts_with("\xFF\xFE")) {
    return ReadSettingsKey(Narrow(text.substr(2)), key, values, malformedLines);
  }
  if (text.starts_with("\xEF\xBB\xBF")) text.remove_prefix(3);

  bool isFound = false, isInKey = false;
  TakenBack takenBack(&IsNameBefore);
  std::string_view line;
  for (Lines lines(text); lines.Next(&line);) {
    if (Take(&line, "[")) {
      const bool isRemoved = Take(&line, "-");
      const bool isOurs = Take(&line, "HKEY_LOCAL_MACHINE\\") && line.ends_with(']');
      line = line.substr(0, line.find_last_of(']'));
      isInKey = isOurs && !isRemoved && IsSameName(line, key);
      if (isInKey) isFound = true;
      if (isOurs && isRemoved && IsWithin(key, line)) {
        isFound = false;
        values->clear();
        takenBack.clear();
      }
    } else if (isInKey && !line.empty() && line[0] != ';' &&
               !ReadValue(line, &lines, values, &takenBack)) {
      malformedLines->push_back(lines.number);
    }
  }
  size_t place = 0;
  std::erase_if(*values, [&](const RegistryValue& value) {
    const auto found = takenBack.find(value.name);
    return place++ < (found != takenBack.end() ? found->second : 0);
  });
  return isFound;
}

}  // namespace roz::os
