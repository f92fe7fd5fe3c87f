#include "gpu/family/gpu_variant.h"

#include "core/device/device_shell.h"
#include "core/settings/driver_settings.h"
#include "gpu/family/gpu.h"

namespace roz {
bool UsesComputePasses(const DeviceShell& shell, SettingId setting) {
  return shell.gpu->hasOnlyKernels || shell.settings->GetValue(setting) == 1;
}

}  // namespace roz
