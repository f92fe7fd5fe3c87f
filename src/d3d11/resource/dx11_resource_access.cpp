#include "d3d11/resource/dx11_resource_access.h"

#include "core/first_form.h"

namespace roz {

Result Dx11ResourceAccess::BeginAccess(VideoDevice*, EngineKind, const ResourceAccessEntry* entries,
                                       u32 count) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result Dx11ResourceAccess::EndAccess(VideoDevice*, EngineKind, const ResourceAccessEntry* entries,
                                     u32 count) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

}  // namespace roz
