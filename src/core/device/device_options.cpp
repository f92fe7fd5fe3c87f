#include "core/device/device_options.h"

#include "core/first_form.h"
#include "core/root_object.h"

namespace roz {

Result DeviceOptions::Initialize(DeviceShell&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result DeviceOptions::LoadSettings(DeviceShell&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

bool DeviceOptions::IsFeatureEnabled(const DeviceShell&) const {
  ROZ_FIRST_FORM();
  return {};
}

u32 DeviceOptions::GetSurfaceCreationFlags(const DeviceShell&) const {
  ROZ_FIRST_FORM();
  return {};
}

u32 DeviceOptions::GetSurfaceUsage(const DeviceShell&) const {
  ROZ_FIRST_FORM();
  return {};
}

bool DeviceOptions::NeedsTrailerCommand(const DeviceShell&) const {
  ROZ_FIRST_FORM();
  return {};
}

u32 DeviceOptions::GetCommandAlignment(const DeviceShell&) const {
  ROZ_FIRST_FORM();
  return {};
}

u32 ChooseH264Level51Mode(const DeviceShell&) {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
