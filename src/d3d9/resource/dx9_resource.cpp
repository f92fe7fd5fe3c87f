#include "d3d9/resource/dx9_resource.h"

#include "core/first_form.h"

namespace roz {

VideoResource* GetResourceFromHandles(VideoDevice*, u32 hostResource, u32 subResource) {
  ROZ_FIRST_FORM();
  return nullptr;
}

}  // namespace roz
