#include "shader/passes/shader_denoise_filter.h"

#include "core/first_form.h"

namespace roz {

void ShaderDenoiseFilter::ReleaseResources(VideoDevice*) { ROZ_FIRST_FORM(); }

}  // namespace roz
