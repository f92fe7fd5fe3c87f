#include "core/settings/driver_settings.h"

#include <cstdlib>
#include <cstring>
#include <string>
#include <vector>

#include "core/adapter/kernel_query.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/settings/setting_table.h"
#include "platform/os.h"
#include "platform/plain_names.h"

namespace roz {
namespace {

constexpr u32 kReadRegistryValue = 0x0040010D;
constexpr u32 kWriteRegistryValue = 0x00400116;

// Addresses travel as they are: the driver works in the caller's address space.
u32 SendRegistryQuery(VideoDevice& device, u32 code, const char* name, const void* buffer,
                      u32 bytes, const char* subKey, u32 type) {
  constexpr u32 kLocalMachine = 0x80000002;
  const auto toWord = [](const void* address) { return u32(reinterpret_cast<uintptr_t>(address)); };
  const u32 arguments[15] = {type,           toWord(name),   bytes,
                             toWord(buffer), toWord(subKey), kLocalMachine};
  u32 answer[17] = {};
  return SendKernelQuery(device, code, arguments, answer);
}

// The part of the path that lies below the local machine; null if there is none.
const char* FindRegistryPlace(const char* path) {
  if (path == nullptr) return nullptr;
  const char* const system = std::strstr(path, "SYSTEM");
  return system != nullptr ? system : std::strstr(path, "SOFTWARE");
}

// Whether the value is a text of a length that settings may have.
bool IsTextValue(const os::RegistryValue& value) {
  const size_t bytes = value.data.size();
  return value.type == os::kRegistryBytes
             ? bytes < 255
             : (value.type == os::kRegistryText || value.type == os::kRegistryExpandText) &&
                   bytes < 256;
}

}  // namespace

u32 DriverSettings::GetValue(SettingId id) const {
  if (id < kSettingCount) return values[id];
  ROZ_LOG(kLogSettings);
  return kSettingUnset;
}

const char* DriverSettings::GetText(TextSettingId id) const {
  return id < kTextSettingCount && texts_[id].isPresent ? texts_[id].text : nullptr;
}

Result DriverSettings::ReadSettings(const char* adapterPath) {
  for (const SettingRow& row : kSettingTable) values[row.id] = row.defaultValue;
  for (TextSetting& text : texts_) text = {};

  if (ReadKey(adapterPath, "\\DXVA") != kResultOk) return kResultFailed;
  return ReadKey("\\REGISTRY\\MACHINE\\SOFTWARE\\ORX\\Crispix\\WebSites", "");
}

Result DriverSettings::ReadKey(const char* path, const char* subKey) {
  const char* const place = FindRegistryPlace(path);
  if (place == nullptr) return kResultFailed;

  constexpr size_t kLongestKey = 255;
  const std::string key = std::string(place) + subKey;
  if (key.size() > kLongestKey) {
    ROZ_LOG(kLogSettings);
    return kResultOk;
  }
  std::vector<os::RegistryValue> found;
  if (!os::ReadRegistryKey(key.c_str(), &found)) return kResultOk;
  for (const os::RegistryValue& value : found) {
    if (value.type == os::kRegistryNumber && value.data.size() == sizeof(u32)) {
      u32 number;
      std::memcpy(&number, value.data.data(), sizeof(number));
      ApplyRegistryValue(value.name.c_str(), std::to_string(number).c_str());
    } else if (IsTextValue(value)) {
      ApplyRegistryValue(value.name.c_str(),
                         std::string(value.data.begin(), value.data.end()).c_str());
    }
  }
  return kResultOk;
}

void DriverSettings::ApplyRegistryValue(const char* name, const char* text) {
  if (const SettingRow* const row = FindSetting(name)) {
    values[row->id] = u32(std::strtoul(text, nullptr, 0));
  }
  // More may follow the name of a text setting.
  for (u32 i = 0; i < kTextSettingCount; ++i) {
    if (!BeginsWithName(name, kTextSettingNames[i])) continue;
    texts_[i] = {.isPresent = true};
    std::strncpy(texts_[i].text, text, sizeof(texts_[i].text) - 1);
  }
}

Result DriverSettings::QueryRegistryValue(VideoDevice* device, const char* name, void* buffer,
                                          u32 bytes, const char* subKey, u32 type) {
  if (type != os::kRegistryText) {
    return SendRegistryQuery(*device, kReadRegistryValue, name, buffer, bytes, subKey, type) == 0;
  }
  char16_t wide[256] = {};
  constexpr u32 kWideBytes = sizeof(wide) - sizeof(wide[0]);
  if (SendRegistryQuery(*device, kReadRegistryValue, name, wide, kWideBytes, subKey, type) != 0) {
    return kResultFailed;
  }
  if (bytes == 0) return kResultOk;
  char* out = static_cast<char*>(buffer);
  const char* const last = out + bytes - 1;
  for (const char16_t* in = wide; *in != 0 && out != last; ++in)
    *out++ = *in < 0x80 ? char(*in) : '?';
  *out = 0;
  return kResultOk;
}

Result DriverSettings::SendRegistryEscape(VideoDevice* device, const char* name, const void* buffer,
                                          u32 bytes, const char* subKey, u32 type) {
  return SendRegistryQuery(*device, kWriteRegistryValue, name, buffer, bytes, subKey, type) == 0;
}

}  // namespace roz
