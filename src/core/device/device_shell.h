#pragma once

#include <memory>

#include "core/adapter/adapter_description.h"
#include "core/forward.h"
#include "core/registry/notification_receiver.h"
#include "core/root_object.h"

namespace roz {

// What all video devices of one adapter share. Initialize makes the members, Teardown releases them
// in order, also after a failure. The front ends derive from it.
class DeviceShell : public NotificationReceiver {
 public:
  DeviceShell();
  ~DeviceShell() override;

  virtual Result Initialize(const AdapterDescription&);
  virtual void Teardown();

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

  std::unique_ptr<GpuFamilyFactory> factory;
  std::unique_ptr<GpuFamilyCaps> familyCaps;
  std::unique_ptr<FamilyFeatureDefaults> featureDefaults;
  std::unique_ptr<RootObject> shellToken;  // only its presence counts

 protected:
  virtual Result CreateWorker();
  virtual Result CreateEnginePowerControl();
  virtual Result OpenTweakMemory();

 private:
  Result CreateFeatureObjects();
  Result CreateCapEvents();
  Result CreateFamilyObjects(const AdapterDescription&);
};

// Whether the adapter gets the simpler of the two capability cores.
bool SelectCapabilityCore(const DeviceShell&);

// Where dumps, traces and logs of the process go.
const char* GetDumpFolder();

}  // namespace roz
