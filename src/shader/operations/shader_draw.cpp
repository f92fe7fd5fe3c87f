#include "shader/operations/shader_draw.h"

#include "core/first_form.h"
#include "core/root_object.h"

namespace roz {

Result RunShaderDraw(VideoDevice*, const ShaderDraw&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

}  // namespace roz
