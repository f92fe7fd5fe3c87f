#include "core/device/device_shell.h"

#include "capability/featurestate/feature_state.h"
#include "capability/manager/cap_event_front_end.h"
#include "capability/manager/cap_manager.h"
#include "capability/platform/platform_info_provider.h"
#include "core/adapter/engine_power_control.h"
#include "core/adapter/platform_info.h"
#include "core/first_form.h"
#include "core/os/system_event_listener.h"
#include "core/root_object.h"
#include "core/settings/driver_settings.h"
#include "core/settings/tweak_memory.h"
#include "d3d9/device/device_worker.h"
#include "d3d9/device/surface_notifier.h"
#include "gpu/family/family_features.h"
#include "gpu/family/gpu_family_caps.h"
#include "gpu/family/gpu_family_factory.h"

namespace roz {

DeviceShell::DeviceShell() = default;

DeviceShell::~DeviceShell() = default;

Result DeviceShell::Initialize(const AdapterDescription&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void DeviceShell::Teardown() { ROZ_FIRST_FORM(); }

Result DeviceShell::BroadcastNotification(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result DeviceShell::CreateWorker() {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result DeviceShell::CreateEnginePowerControl() {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result DeviceShell::OpenTweakMemory() {
  ROZ_FIRST_FORM();
  return kResultOk;
}

bool SelectCapabilityCore(const DeviceShell&) {
  ROZ_FIRST_FORM();
  return {};
}

const char* GetDumpFolder() {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
