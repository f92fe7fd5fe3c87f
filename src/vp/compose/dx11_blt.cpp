#include "core/first_form.h"
#include "vp/compose/composer.h"

namespace roz {

Result PcomComposer::VideoProcessorBlt(VideoDevice*, const VpBltRequest*, bool compose) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

}  // namespace roz
