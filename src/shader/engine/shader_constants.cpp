#include "shader/engine/shader_constants.h"

#include "core/first_form.h"

namespace roz {

void BuildQuad(const FloatRect* texture, const FloatRect& position, IndexedEntry out[4], u32 width,
               u32 height, u32 rotation) {
  ROZ_FIRST_FORM();
}

}  // namespace roz
