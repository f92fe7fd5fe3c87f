#pragma once

#include "core/device/device_shell.h"
#include "platform/host/d3d9_ddi.h"

namespace roz {

// The shell as the host's creation arguments describe it. The Direct3D 11 front end derives its own
// from it.
class DeviceShell9 : public DeviceShell {
 public:
  // Registry path, settings, platform and everything that DeviceShell makes of them.
  Result Initialize(const u8* creationArguments, const u8* adapterInformation);

 protected:
  Result CreateWorker() override;
  Result CreateEnginePowerControl() override;
  Result OpenTweakMemory() override;
  virtual std::unique_ptr<SurfaceNotifier> CreateSurfaceNotifier();
};

DeviceShell* CreateDeviceShell(void* ignored, const u8* creationArguments,
                               const AdapterInformationHolder*);
void DestroyDeviceShell(DeviceShell*);

}  // namespace roz
