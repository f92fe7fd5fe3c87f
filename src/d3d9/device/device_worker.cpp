#include "d3d9/device/device_worker.h"

#include "core/first_form.h"

namespace roz {

DeviceWorker::DeviceWorker(const DriverSettings&) { ROZ_FIRST_FORM(); }

DeviceWorker::~DeviceWorker() { ROZ_FIRST_FORM(); }

void DeviceWorker::Register(VideoDevice*) { ROZ_FIRST_FORM(); }

void DeviceWorker::Unregister(VideoDevice*) { ROZ_FIRST_FORM(); }

void DeviceWorker::DispatchEvent(VideoDevice*, u32 kind, const void* data) { ROZ_FIRST_FORM(); }

void DeviceWorker::HandleNotification(DeviceNotification&) { ROZ_FIRST_FORM(); }

void DeviceWorker::RunPendingJobs(VideoDevice*) { ROZ_FIRST_FORM(); }

void DeviceWorker::StartJobQueue(VideoDevice*) { ROZ_FIRST_FORM(); }

void DeviceWorker::RemoveDeviceJobs(VideoDevice*) { ROZ_FIRST_FORM(); }

void DeviceWorker::RemoveAllJobs(VideoDevice*) { ROZ_FIRST_FORM(); }

u32 DeviceWorker::GetEngineStateWord() const {
  ROZ_FIRST_FORM();
  return {};
}

bool DeviceWorker::GetPowerFlag() const {
  ROZ_FIRST_FORM();
  return {};
}

bool DeviceWorker::HasNoEngineState() const {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
