#include "core/settings/driver_settings.h"

#include <iterator>

#include "core/first_form.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/root_object.h"
#include "core/settings/setting_ids.h"

namespace roz {

u32 DriverSettings::GetValue(SettingId id) const {
  if (id < std::size(values)) return values[id];
  ROZ_LOG(kLogSettings);
  return kSettingUnset;
}

const char* DriverSettings::GetText(TextSettingId) const {
  ROZ_FIRST_FORM();
  return {};
}

Result DriverSettings::ReadSettings(const char* adapterPath) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result DriverSettings::QueryRegistryValue(VideoDevice*, const char* name, void* buffer, u32 bytes,
                                          const char* subKey, u32 type) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result DriverSettings::SendRegistryEscape(VideoDevice*, const char* name, const void* buffer,
                                          u32 bytes, const char* subKey, u32 type) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void DriverSettings::ApplyLogLevels() const { ROZ_FIRST_FORM(); }

void DriverSettings::ReleaseLogLevels() const { ROZ_FIRST_FORM(); }

}  // namespace roz
