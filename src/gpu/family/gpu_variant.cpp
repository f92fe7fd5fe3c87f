#include "gpu/family/gpu_variant.h"

#include "core/adapter/platform_info.h"
#include "core/device/device_shell.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "core/settings/driver_settings.h"

namespace roz {
namespace {

struct VariantRow {
  u32 family, firstRevision, lastRevision;
  GpuVariant variant;
};

constexpr VariantRow kVariants[] = {
    {110, 0, 19, GpuVariant::k110a},    {110, 20, 59, GpuVariant::k110b},
    {110, 60, 69, GpuVariant::k110c},   {120, 20, 39, GpuVariant::k120a},
    {120, 40, 59, GpuVariant::k120b},   {125, 1, 64, GpuVariant::k125a},
    {125, 65, 160, GpuVariant::k125b},  {125, 161, 191, GpuVariant::k125a},
    {130, 0, 39, GpuVariant::k130a},    {130, 40, 79, GpuVariant::k130b},
    {130, 80, ~0u, GpuVariant::k130c},  {135, 1, 32, GpuVariant::k135a},
    {135, 33, 64, GpuVariant::k135b},   {135, 97, 254, GpuVariant::k135c},
    {141, 0, 39, GpuVariant::k141a},    {141, 40, 49, GpuVariant::k141b},
    {142, 1, 130, GpuVariant::k142a},   {142, 145, 254, GpuVariant::k142b},
    {143, 0, 39, GpuVariant::k143a},    {143, 40, 69, GpuVariant::k143b},
    {143, 70, 191, GpuVariant::k143c},  {143, 192, 207, GpuVariant::k143b},
    {143, 208, 254, GpuVariant::k143a}, {146, 1, 254, GpuVariant::k146}};

}  // namespace

bool ChooseGpuVariant(u32 familyId, u32 revisionId, GpuVariant* out) {
  bool isKnownFamily = false;
  for (const VariantRow& row : kVariants) {
    if (row.family != familyId) continue;
    isKnownFamily = true;
    if (revisionId < row.firstRevision || revisionId > row.lastRevision) continue;
    *out = row.variant;
    return true;
  }
  if (isKnownFamily) ROZ_LOG(kLogDeviceShell);
  return false;
}

bool UsesComputePasses(const DeviceShell& shell, SettingId setting) {
  constexpr u32 kFirstWithoutShaderPasses = 143;
  return shell.settings->GetValue(setting) == 1 ||
         shell.platform->adapter.familyId >= kFirstWithoutShaderPasses;
}

}  // namespace roz
