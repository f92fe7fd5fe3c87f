#include "gpu/family/engine_params.h"

#include "core/first_form.h"
#include "core/root_object.h"
#include "gpu/family/gpu_variant.h"

namespace roz {

EngineParams::EngineParams(GpuVariant) { ROZ_FIRST_FORM(); }

Result EngineParams::Initialize(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

bool EngineParams::HasBlock(u32 mask) const {
  ROZ_FIRST_FORM();
  return {};
}

const KexCapabilityBlock& EngineParams::GetBlock(u32 mask) const {
  ROZ_FIRST_FORM();
  static KexCapabilityBlock value;
  return value;
}

void EngineParams::GetValueList(u32 index, u32* count, u32* values) const { ROZ_FIRST_FORM(); }

u32 EngineParams::AlignWidth(u32 size, bool halve) const {
  ROZ_FIRST_FORM();
  return {};
}

u32 EngineParams::AlignHeight(u32 size, bool halve) const {
  ROZ_FIRST_FORM();
  return {};
}

u32 EngineParams::AlignPitch(u32 size) const {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
