#pragma once

#include "shader/pipeline/shader_pipeline.h"

namespace roz {

// A plane, and NV12 to RGB, with weights out of a texture: cubic ones, or ones for the change of
// the size, as the parameters say. The caller gives three surfaces, of which two are used.
Result BuildPassChainSingle(const PipelineCall&);
Result BuildPassChainDual(const PipelineCall&, const ColorConversionMatrix&);

}  // namespace roz
