#include "capability/manager/external_requests.h"

#include "core/first_form.h"

namespace roz {

Result HandleFeatureCallbackRequest(void*, VideoDevice*, u32) {
  ROZ_FIRST_FORM();
  return kResultFailed;
}

}  // namespace roz
