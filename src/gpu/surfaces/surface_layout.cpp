#include "gpu/surfaces/surface_layout.h"

#include "core/first_form.h"
#include "core/root_object.h"

namespace roz {

Result SurfaceLayout::CreateAddressing(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void SurfaceLayout::ReleaseAddressing() { ROZ_FIRST_FORM(); }

Result SurfaceLayout::ComputeLayout(VideoDevice*, const SurfaceDescription&, LayoutInfo* out) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

bool SurfaceLayout::IsTwoPlaneFormat(ResourceFormat) const {
  ROZ_FIRST_FORM();
  return {};
}

u32 SurfaceLayout::GetAllocationWord() const {
  ROZ_FIRST_FORM();
  return {};
}

u32 SurfaceLayout::GetDefaultTileMode(ResourceFormat) const {
  ROZ_FIRST_FORM();
  return {};
}

u32 SurfaceLayout::GetDefaultTileModeB(ResourceFormat) const {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
