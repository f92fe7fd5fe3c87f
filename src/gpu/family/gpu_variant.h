#pragma once

#include "core/forward.h"
#include "core/settings/setting_ids.h"

namespace roz {

// The GPUs that the library tells apart: a family and, within it, a range of revisions.
enum class GpuVariant : u8 {
  k110a,
  k110b,
  k110c,
  k120a,
  k120b,
  k125a,
  k125b,
  k130a,
  k130b,
  k130c,
  k135a,
  k135b,
  k135c,
  k141a,
  k141b,
  k142a,
  k142b,
  k143a,
  k143b,
  k143c,
  k146
};

inline constexpr u32 kGpuVariantCount = u32(GpuVariant::k146) + 1;

// Whether passes that exist as compute kernels and as shaders run as kernels: the later families
// have nothing else, on the others the setting decides.
bool UsesComputePasses(const DeviceShell&, SettingId);

}  // namespace roz
