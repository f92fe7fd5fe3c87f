#include "shader/pipeline/shader_pipeline.h"

#include "core/first_form.h"

namespace roz {

Result ShaderPipeline::Run(const PipelineCall&) {
  ROZ_FIRST_FORM();
  return kResultFailed;
}

}  // namespace roz
