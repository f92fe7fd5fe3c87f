#include "core/device/kex_encode_options.h"

#include "core/first_form.h"
#include "core/root_object.h"

namespace roz {

Result KexEncodeOptions::Initialize(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

}  // namespace roz
