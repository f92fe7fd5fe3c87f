#pragma once

#include <memory>

#include "core/adapter/adapter_description.h"
#include "core/forward.h"
#include "core/registry/slot_table_base.h"
#include "core/root_object.h"

namespace roz {

// One per adapter, for all its video devices.
class DeviceShell : public SlotTableBase {
 public:
  DeviceShell();
  ~DeviceShell() override;

  std::unique_ptr<DriverSettings> settings;
  std::unique_ptr<PlatformInfo> platform;
  std::unique_ptr<DeviceWorker> worker;
  std::unique_ptr<FeatureState> featureState;
  std::unique_ptr<EnginePowerControl> enginePower;
  std::unique_ptr<TweakMemory> tweaks;
  std::unique_ptr<SurfaceNotifier> surfaceNotifier;
  std::unique_ptr<SystemEventListener> listener;
  std::unique_ptr<GpuFamilyFactory> factory;
  std::unique_ptr<GpuFamilyCaps> familyCaps;
  std::unique_ptr<FamilyFeatureDefaults> featureDefaults;
  std::unique_ptr<RootObject> shellToken;  // only its presence counts
  std::unique_ptr<CapManager> capManager;
  std::unique_ptr<CapEventFrontEnd> capEvents;
  std::unique_ptr<PlatformInfoProvider> infoProvider;
  u32 capCoreKind = 3 /*2 on Direct3D 11*/;
  CachedClockBlock cachedClocks;
  virtual Result Initialize(const AdapterDescription&);
  virtual void Teardown();
  Result BroadcastNotification(VideoDevice*);  // makes a new device known
 protected:
  virtual Result CreateWorker();
  virtual Result CreateEnginePowerControl();
  virtual Result OpenTweakMemory();
};

bool SelectCapabilityCore(const DeviceShell&);

const char* GetDumpFolder();

}  // namespace roz
