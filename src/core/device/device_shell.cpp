#include "core/device/device_shell.h"

#include <algorithm>
#include <cstring>
#include <new>
#include <span>

#include "capability/featurestate/feature_state.h"
#include "capability/manager/cap_event_front_end.h"
#include "capability/manager/cap_manager.h"
#include "capability/platform/platform_info_provider.h"
#include "core/adapter/engine_power_control.h"
#include "core/adapter/platform_info.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/make.h"
#include "core/os/power_services.h"
#include "core/os/system_event_listener.h"
#include "core/settings/driver_settings.h"
#include "core/settings/tweak_memory.h"
#include "d3d9/device/device_worker.h"
#include "d3d9/device/surface_notifier.h"
#include "gpu/family/gpu.h"
#include "gpu/family/gpu_family_caps.h"
#include "platform/os.h"

namespace roz {
namespace {

char dumpFolder[1024] = "C:\\";  // of the process; the last shell's choice holds

void SetDumpFolder(const char* folder) {
  const size_t length = std::min(std::strlen(folder), sizeof(dumpFolder) - 1);
  std::memcpy(dumpFolder, folder, length);
  dumpFolder[length] = 0;
}

void ChooseDumpFolder(const DriverSettings& settings) {
  if (settings.GetValue(kSetting_LoggerTempFolderUsage) != 1) {
    if (const char* folder = settings.GetText(kText_LoggerDirectoryPath)) SetDumpFolder(folder);
    return;
  }
  const std::string folder = os::GetTemporaryFolder();
  if (folder.empty() || folder.size() >= sizeof(dumpFolder)) {
    ROZ_LOG(kLogOs);
  } else {
    SetDumpFolder(folder.c_str());
  }
}

}  // namespace

const char* GetDumpFolder() { return dumpFolder; }

bool SelectCapabilityCore(const DeviceShell& shell) {
  return shell.gpu->usesSimpleCapabilities ||
         shell.settings->GetValue(kSetting_AFS_ForAllASICs) != 0;
}

DeviceShell::DeviceShell() = default;

DeviceShell::~DeviceShell() = default;

Result DeviceShell::CreateWorker() { return kResultOk; }

Result DeviceShell::CreateEnginePowerControl() { return kResultOk; }

Result DeviceShell::OpenTweakMemory() { return kResultOk; }

Result DeviceShell::Initialize(const AdapterDescription& adapter) {
  if (settings == nullptr || platform == nullptr) {
    ROZ_LOG(kLogDeviceShell);
    return kResultFailed;
  }
  gpu = FindGpu(platform->adapter.familyId, platform->adapter.revisionId);
  if (gpu == nullptr) {
    ROZ_LOG(kLogDeviceShell);
    return kResultFailed;
  }
  settings->ApplyLogLevels();
  ChooseDumpFolder(*settings);

  listener.reset(new (std::nothrow) SystemEventListener);
  if (listener == nullptr) return kResultFailed;
  // The shell also works without its queues.
  if (listener->Initialize(*settings) != kResultOk) ROZ_LOG(kLogDeviceShell);

  Result result = CreateWorker();
  if (result == kResultOk) result = CreateEnginePowerControl();
  if (result == kResultOk) result = OpenTweakMemory();
  if (result == kResultOk) result = CreateFeatureObjects();
  if (result == kResultOk) result = CreateFamilyObjects(adapter);
  return result;
}

Result DeviceShell::CreateFeatureObjects() {
  featureState = CreateFeatureState(*settings);
  if (featureState == nullptr || featureState->Start() != kResultOk) {
    ROZ_LOG(kLogDeviceShell);
    return kResultFailed;
  }
  infoProvider.reset(new (std::nothrow) PlatformInfoProvider(*this));
  if (infoProvider == nullptr) return kResultOutOfMemory;
  const Result initialized = featureState->Initialize(*this);
  if (initialized != kResultOk) return initialized;

  capManager.reset(new (std::nothrow) CapManager(settings->GetValue(kSetting_Ruradaviv) != 0));
  return capManager != nullptr ? CreateCapEvents() : kResultOutOfMemory;
}

Result DeviceShell::CreateCapEvents() {
  constexpr i32 kFirstNewClass = 50;
  constexpr u32 kPlainKind = 3;
  if (infoProvider->GetCapClass() < kFirstNewClass || SelectCapabilityCore(*this)) {
    capCoreKind = kPlainKind;
  }
  for (u32 attempt = 0; attempt < 2; ++attempt) {
    capEvents = CreateCapEventFrontEnd(*settings, &capCoreKind);
    if (capEvents != nullptr && capEvents->Initialize(*this) == kResultOk) return kResultOk;
    if (capEvents != nullptr) capEvents->Shutdown();
    capEvents.reset();
    capCoreKind = kPlainKind;
  }
  ROZ_LOG(kLogDeviceShell);
  return kResultFailed;
}

Result DeviceShell::CreateFamilyObjects(const AdapterDescription& adapter) {
  familyCaps = Make<GpuFamilyCaps>(*gpu, *settings, *platform);
  if (familyCaps == nullptr) return kResultFailed;
  familyCaps->Initialize();
  familyCaps->decoderInstance = u32(adapter.decoderInstance);

  return kResultOk;
}

void DeviceShell::Teardown() {
  surfaceNotifier.reset();
  if (capEvents != nullptr) capEvents->Shutdown();
  capEvents.reset();
  if (capManager != nullptr) capManager->Release();
  capManager.reset();
  worker.reset();
  enginePower.reset();
  familyCaps.reset();
  if (tweaks != nullptr) tweaks->Close();
  tweaks.reset();
  if (infoProvider != nullptr) infoProvider->Detach();
  infoProvider.reset();
  if (featureState != nullptr) featureState->ReleaseRecords();
  featureState.reset();
  if (listener != nullptr) listener->Shutdown();
  listener.reset();
  if (settings != nullptr) settings->ReleaseLogLevels();
  platform.reset();
  settings.reset();
}

Result DeviceShell::BroadcastNotification(VideoDevice* device) {
  if (capEvents == nullptr) return kResultFailed;
  capEvents->AttachDevice(device);
  if (worker != nullptr) worker->Register(device);
  PowerServices* const power = listener != nullptr ? listener->power.get() : nullptr;
  if (power != nullptr) power->Broadcast(device);
  return capEvents->NotifyDeviceInitialized(device);
}

}  // namespace roz
