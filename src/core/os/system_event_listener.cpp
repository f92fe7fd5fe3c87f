#include "core/os/system_event_listener.h"

#include "core/first_form.h"
#include "core/os/job_queues.h"
#include "core/os/power_services.h"
#include "core/root_object.h"

namespace roz {

SystemEventListener::SystemEventListener() = default;

SystemEventListener::~SystemEventListener() = default;

Result SystemEventListener::Initialize(const DriverSettings&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void SystemEventListener::Shutdown() { ROZ_FIRST_FORM(); }

}  // namespace roz
