#include "core/first_form.h"
#include "vp/compose/composer.h"

namespace roz {

u32 PcomComposer::SetStreams(VideoDevice*, const PcomStreamSet*, VideoResource* const* surfaces,
                             u32 view) {
  ROZ_FIRST_FORM();
  return kPcomOk;
}

}  // namespace roz
