#include "shader/passes/multi_stage_shader_pass.h"

#include "core/first_form.h"

namespace roz {

void MultiStageShaderPass::ReleaseResources(VideoDevice*) { ROZ_FIRST_FORM(); }

Result MultiStageShaderPass::Run(VideoDevice*, VideoResource* to, VideoResource* from,
                                 const FloatRect& toRect, const FloatRect& fromRect, u32 rotation) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

}  // namespace roz
