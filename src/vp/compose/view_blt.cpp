#include "core/first_form.h"
#include "vp/compose/composer.h"

namespace roz {

u32 PcomComposer::VPBlt(VideoDevice*, u32 view, VideoResource* to, const FloatRect&) {
  ROZ_FIRST_FORM();
  return kPcomOk;
}

}  // namespace roz
