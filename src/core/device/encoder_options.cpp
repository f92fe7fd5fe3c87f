#include "core/device/encoder_options.h"

#include "core/first_form.h"
#include "core/root_object.h"

namespace roz {

Result XepEncodeOptions::Initialize(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result LegacyHevcEncodeOptions::Initialize(VideoDevice*) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

}  // namespace roz
