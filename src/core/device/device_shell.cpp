#include "core/device/device_shell.h"

#include <algorithm>
#include <cstring>
#include <span>

#include "capability/featurestate/feature_state.h"
#include "capability/manager/cap_event_front_end.h"
#include "capability/manager/cap_manager.h"
#include "capability/platform/platform_info_provider.h"
#include "core/adapter/device_worker.h"
#include "core/adapter/engine_power_control.h"
#include "core/adapter/platform_info.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/make.h"
#include "core/os/power_services.h"
#include "core/os/system_event_listener.h"
#include "core/resource/surface_notifier.h"
#include "core/settings/driver_settings.h"
#include "core/settings/tweak_memory.h"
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

constexpr u32 kRegistryPath = 232;  // text within the creation arguments
constexpr u32 kCreationBytes = sizeof(PlatformInfo::creationArguments);
constexpr u32 kCachedClocks = 2640;  // within the adapter information

std::unique_ptr<PlatformInfo> CreatePlatformInfo(const AdapterDescription& adapter,
                                                 const u8* arguments, const u8* information) {
  std::unique_ptr<PlatformInfo> platform = Make<PlatformInfo>();
  if (platform == nullptr) return nullptr;
  platform->adapter = adapter;
  std::memcpy(platform->creationArguments, arguments, sizeof(platform->creationArguments));
  std::memcpy(platform->adapterInformation, information, sizeof(platform->adapterInformation));
  platform->processId = os::GetProcessId();
  os::GetProcessImagePath().copy(platform->processImagePath,
                                 sizeof(platform->processImagePath) - 1);
  return platform;
}

}  // namespace

const char* GetDumpFolder() { return dumpFolder; }

bool SelectCapabilityCore(const DeviceShell& shell) {
  return shell.gpu->usesSimpleCapabilities ||
         shell.settings->GetValue(kSetting_AFS_ForAllASICs) != 0;
}

DeviceShell::DeviceShell() = default;

DeviceShell::~DeviceShell() = default;

Result DeviceShell::Initialize(const u8* creationArguments, const u8* adapterInformation) {
  std::optional<AdapterDescription> adapter =
      BuildAdapterDescription(creationArguments, adapterInformation);
  if (!adapter) return kResultFailed;
  std::memcpy(cachedClocks.words, adapterInformation + kCachedClocks, sizeof(cachedClocks.words));

  settings = Make<DriverSettings>();
  if (settings == nullptr) return kResultOutOfMemory;
  char registryPath[kCreationBytes - kRegistryPath + 1] = {};
  std::memcpy(registryPath, creationArguments + kRegistryPath, kCreationBytes - kRegistryPath);
  const bool hasRegistry = settings->ReadSettings(registryPath) == kResultOk;
  if (settings->GetValue(kSetting_EnableUnderlayEmulation) != 0) adapter->hasUnderlay = 1;
  if (hasRegistry) platform = CreatePlatformInfo(*adapter, creationArguments, adapterInformation);
  if (platform != nullptr) gpu = FindGpu(adapter->familyId, adapter->revisionId);
  if (gpu == nullptr) {
    ROZ_LOG(kLogDeviceShell);
    return kResultFailed;
  }
  settings->ApplyLogLevels();
  ChooseDumpFolder(*settings);

  listener = Make<SystemEventListener>();
  if (listener == nullptr) return kResultFailed;
  // The shell also works without its queues.
  if (listener->Initialize(*settings) != kResultOk) ROZ_LOG(kLogDeviceShell);

  worker = Make<DeviceWorker>(*settings);
  enginePower = Make<EnginePowerControl>();
  tweaks = Make<TweakMemory>();
  surfaceNotifier = Make<SurfaceNotifier>();
  if (worker == nullptr || enginePower == nullptr || tweaks == nullptr ||
      surfaceNotifier == nullptr) {
    return kResultFailed;
  }
  Result result = tweaks->Open(*settings);
  if (result != kResultOk) {
    ROZ_LOG(kLogDeviceShell);
    return result;
  }
  result = CreateFeatureObjects();
  return result == kResultOk ? CreateFamilyObjects() : result;
}

Result DeviceShell::CreateFeatureObjects() {
  featureState = CreateFeatureState(*settings);
  if (featureState == nullptr || featureState->Start() != kResultOk) {
    ROZ_LOG(kLogDeviceShell);
    return kResultFailed;
  }
  infoProvider = Make<PlatformInfoProvider>(*this);
  if (infoProvider == nullptr) return kResultOutOfMemory;
  const Result initialized = featureState->Initialize(*this);
  if (initialized != kResultOk) return initialized;

  capManager = Make<CapManager>(settings->GetValue(kSetting_Ruradaviv) != 0);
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

Result DeviceShell::CreateFamilyObjects() {
  const AdapterDescription& adapter = platform->adapter;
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
