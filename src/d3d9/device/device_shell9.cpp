#include "d3d9/device/device_shell9.h"

#include <cstring>
#include <new>

#include "capability/featurestate/feature_state.h"
#include "capability/manager/cap_event_front_end.h"
#include "capability/manager/cap_manager.h"
#include "capability/platform/platform_info_provider.h"
#include "core/adapter/engine_power_control.h"
#include "core/adapter/platform_info.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/os/system_event_listener.h"
#include "core/settings/driver_settings.h"
#include "core/settings/tweak_memory.h"
#include "d3d9/device/adapter_description.h"
#include "d3d9/device/device_worker.h"
#include "d3d9/device/surface_notifier.h"
#include "gpu/family/gpu_family_caps.h"
#include "platform/os.h"

namespace roz {
namespace {

constexpr u32 kRegistryPath = 232;  // text within the creation arguments
constexpr u32 kCreationBytes = sizeof(PlatformInfo::creationArguments);
constexpr u32 kCachedClocks = 2640;  // within the adapter information

std::unique_ptr<PlatformInfo> CreatePlatformInfo(const AdapterDescription& adapter,
                                                 const u8* arguments, const u8* information) {
  std::unique_ptr<PlatformInfo> platform(new (std::nothrow) PlatformInfo);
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

Result DeviceShell9::Initialize(const u8* arguments, const u8* information) {
  std::optional<AdapterDescription> adapter = BuildAdapterDescription(arguments, information);
  if (!adapter) return kResultFailed;
  std::memcpy(cachedClocks.words, information + kCachedClocks, sizeof(cachedClocks.words));

  settings.reset(new (std::nothrow) DriverSettings);
  if (settings == nullptr) return kResultOutOfMemory;
  char registryPath[kCreationBytes - kRegistryPath + 1] = {};
  std::memcpy(registryPath, arguments + kRegistryPath, kCreationBytes - kRegistryPath);
  const bool hasRegistry = settings->ReadSettings(registryPath) == kResultOk;

  if (settings->GetValue(kSetting_EnableUnderlayEmulation) != 0) adapter->hasUnderlay = 1;
  // Without the registry the shell stays without a platform, and its initialisation fails.
  if (hasRegistry) platform = CreatePlatformInfo(*adapter, arguments, information);

  const Result result = DeviceShell::Initialize(*adapter);
  if (result != kResultOk) return result;
  surfaceNotifier = CreateSurfaceNotifier();
  return surfaceNotifier != nullptr ? kResultOk : kResultFailed;
}

Result DeviceShell9::CreateWorker() {
  worker.reset(new (std::nothrow) DeviceWorker(*settings));
  if (worker != nullptr) return kResultOk;
  ROZ_LOG(kLogDeviceShell);
  return kResultFailed;
}

Result DeviceShell9::CreateEnginePowerControl() {
  enginePower.reset(new (std::nothrow) EnginePowerControl);
  return enginePower != nullptr ? kResultOk : kResultFailed;
}

Result DeviceShell9::OpenTweakMemory() {
  tweaks.reset(new (std::nothrow) TweakMemory);
  if (tweaks == nullptr) return kResultFailed;
  const Result result = tweaks->Open(*settings);
  if (result != kResultOk) ROZ_LOG(kLogDeviceShell);
  return result;
}

std::unique_ptr<SurfaceNotifier> DeviceShell9::CreateSurfaceNotifier() {
  return std::unique_ptr<SurfaceNotifier>(new (std::nothrow) SurfaceNotifier);
}

DeviceShell* CreateDeviceShell(void* ignored, const u8* creationArguments,
                               const AdapterInformationHolder* holder) {
  if (holder == nullptr) return nullptr;
  std::unique_ptr<DeviceShell9> shell(new (std::nothrow) DeviceShell9);
  if (shell == nullptr) return nullptr;
  if (shell->Initialize(creationArguments, holder->adapterInformation) == kResultOk) {
    return shell.release();
  }
  shell->Teardown();
  return nullptr;
}

void DestroyDeviceShell(DeviceShell* shell) {
  if (shell == nullptr) return;
  shell->Teardown();
  delete shell;
}

}  // namespace roz
