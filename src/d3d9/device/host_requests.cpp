#include "d3d9/device/host_requests.h"

#include "core/first_form.h"

namespace roz {

u32 ColorFillResource(VideoDevice*, const HostFillArguments*, u32* output) {
  ROZ_FIRST_FORM();
  return 1;
}

u32 BltVideoResources(VideoDevice*, const HostBltArguments*, u32* output) {
  ROZ_FIRST_FORM();
  return 1;
}

u32 SupportsVideoSurfaceFormat(DeviceShell*, u32 format, u32 usage) {
  ROZ_FIRST_FORM();
  return 0;
}

void QueryEscapeAdapterValue(VideoDevice*, const u32* in, u32* out) { ROZ_FIRST_FORM(); }

}  // namespace roz
