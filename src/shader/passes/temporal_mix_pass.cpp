#include "shader/passes/temporal_mix_pass.h"

#include "core/first_form.h"

namespace roz {

Result TemporalMixPass::Run(VideoDevice*, VideoResource* picture) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

void TemporalMixPass::Reset() { ROZ_FIRST_FORM(); }

}  // namespace roz
