#include "gpu/commands/sampler_color_table.h"

#include "core/first_form.h"
#include "core/root_object.h"

namespace roz {

Result SamplerColorTable::Create(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void SamplerColorTable::Release(VideoDevice*) { ROZ_FIRST_FORM(); }

void SamplerColorTable::WriteAddress(VideoDevice*) { ROZ_FIRST_FORM(); }

void SamplerColorTable::SetColor(VideoDevice*, u32 index, const u32 color[4]) { ROZ_FIRST_FORM(); }

}  // namespace roz
