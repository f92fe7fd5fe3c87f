#include "capability/support/gpu_page_slot.h"

#include "core/first_form.h"
#include "core/root_object.h"

namespace roz {

Result GpuPageSlot::Acquire(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

u32 ClassifyGuid(const Guid&) {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
