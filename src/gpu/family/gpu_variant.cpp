#include "gpu/family/gpu_variant.h"

#include "core/device/device_shell.h"
#include "core/settings/driver_settings.h"
#include "gpu/family/gpu.h"

namespace roz {
bool ChooseGpuVariant(u32 familyId, u32 revisionId, GpuVariant* out) {
  const Gpu* const gpu = FindGpu(familyId, revisionId);
  if (gpu != nullptr) *out = gpu->variant;
  return gpu != nullptr;
}

bool UsesComputePasses(const DeviceShell& shell, SettingId setting) {
  return shell.gpu->hasOnlyKernels || shell.settings->GetValue(setting) == 1;
}

}  // namespace roz
