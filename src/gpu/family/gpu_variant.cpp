#include "gpu/family/gpu_variant.h"

#include "core/first_form.h"

namespace roz {

bool UsesComputePasses(const DeviceShell&, SettingId) {
  ROZ_FIRST_FORM();
  return {};
}

bool ChooseGpuVariant(u32 familyId, u32 revisionId, GpuVariant* out) {
  ROZ_FIRST_FORM();
  *out = GpuVariant::k130c;
  return familyId >= 110 && familyId <= 146;
}

}  // namespace roz
