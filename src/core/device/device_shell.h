#pragma once

#include <memory>

#include "core/adapter/adapter_description.h"
#include "core/forward.h"
#include "core/registry/notification_receiver.h"
#include "core/root_object.h"

namespace roz {

class SurfaceNotifier;

// What all video devices of one adapter share. Initialize makes the members of what the host tells
// of the adapter, Teardown releases them in order, also after a failure.
class DeviceShell : public NotificationReceiver {
 public:
  DeviceShell();
  ~DeviceShell() override;

  Result Initialize(const u8* creationArguments, const u8* adapterInformation);
  void Teardown();

  // Makes a new device known to everybody here who wants to hear of it.
  Result BroadcastNotification(VideoDevice*);

  std::unique_ptr<DriverSettings> settings;
  std::unique_ptr<PlatformInfo> platform;
  std::unique_ptr<SystemEventListener> listener;
  std::unique_ptr<DeviceWorker> worker;
  std::unique_ptr<EnginePowerControl> enginePower;
  std::unique_ptr<TweakMemory> tweaks;
  std::unique_ptr<SurfaceNotifier> surfaceNotifier;
  CachedClockBlock cachedClocks;

  std::unique_ptr<FeatureState> featureState;
  std::unique_ptr<PlatformInfoProvider> infoProvider;
  std::unique_ptr<CapManager> capManager;
  std::unique_ptr<CapEventFrontEnd> capEvents;
  u32 capCoreKind = 3;  // 2 on Direct3D 11

  const Gpu* gpu = nullptr;  // the adapter's, from Initialize on
  std::unique_ptr<GpuFamilyCaps> familyCaps;

 private:
  Result CreateFeatureObjects();
  Result CreateCapEvents();
  Result CreateFamilyObjects();
};

// Whether the adapter gets the simpler of the two capability cores.
bool SelectCapabilityCore(const DeviceShell&);

// Where dumps, traces and logs of the process go.
const char* GetDumpFolder();

}  // namespace roz
