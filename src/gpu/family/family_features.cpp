#include "gpu/family/family_features.h"

#include "core/adapter/adapter_description.h"
#include "core/first_form.h"
#include "core/root_object.h"
#include "gpu/family/gpu_variant.h"

namespace roz {

FamilyFeatureDefaults::FamilyFeatureDefaults(GpuVariant) { ROZ_FIRST_FORM(); }

Result FamilyFeatureDefaults::Initialize(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

u32 FamilyFeatureDefaults::MapFeatureValue(u32 kind, u32 value) const {
  ROZ_FIRST_FORM();
  return {};
}

void FamilyFeatureDefaults::SelectDisplayTarget(std::span<const AdapterEngineEntry>) {
  ROZ_FIRST_FORM();
}

FamilyFeatureFlags::FamilyFeatureFlags(GpuVariant) { ROZ_FIRST_FORM(); }

}  // namespace roz
