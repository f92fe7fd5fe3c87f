#include "core/os/system_event_listener.h"

#include "core/os/job_queues.h"
#include "core/os/power_services.h"
#include "core/settings/driver_settings.h"

namespace roz {

SystemEventListener::SystemEventListener() = default;

SystemEventListener::~SystemEventListener() { Shutdown(); }

Result SystemEventListener::Initialize(const DriverSettings& settings) {
  Result result = kResultOk;
  if (settings.GetValue(kSetting_EnableROZQueues) != 0) {
    queues = std::make_unique<RozQueues>();
    result = queues->Initialize();
  }
  if (settings.GetValue(kSetting_EnabledPowerServices) != 0) {
    power = std::make_unique<PowerServices>();
    power->Register(settings);
  }
  return result;
}

void SystemEventListener::Shutdown() {
  // A power change may post jobs: first no more of them come.
  if (power != nullptr) power->Unregister();
  power.reset();
  if (queues != nullptr) queues->Shutdown();
  queues.reset();
}

}  // namespace roz
