#include "core/os/power_services.h"

#include "core/first_form.h"
#include "core/root_object.h"

namespace roz {

Result PowerServices::Register(const DriverSettings&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void PowerServices::Unregister() { ROZ_FIRST_FORM(); }

void PowerServices::Broadcast(VideoDevice* orNull) { ROZ_FIRST_FORM(); }

u32 PowerServices::GetAcLineStatus() const {
  ROZ_FIRST_FORM();
  return {};
}

u32 PowerServices::GetBatteryPercent() const {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
