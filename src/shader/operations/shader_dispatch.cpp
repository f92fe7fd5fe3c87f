#include "shader/operations/shader_dispatch.h"

#include "core/first_form.h"
#include "core/root_object.h"

namespace roz {

Result RunShaderDispatch(VideoDevice*, const ShaderDispatch&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result RunShaderDispatch(VideoDevice*, const ShaderDispatchRow&, std::span<SurfaceBase* const>,
                         u32 groupsX, u32 groupsY, bool alternative) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

}  // namespace roz
