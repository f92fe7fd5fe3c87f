#include "core/device/video_device.h"
#include "core/first_form.h"

namespace roz {

bool VideoDevice::QueryKmdFlag() {
  ROZ_FIRST_FORM();
  return false;
}

Result VideoDevice::QueryKmdPair(u32* a, u32* b) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result VideoDevice::QueryKmdValue(u32 a, u32 b, u32* value) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

}  // namespace roz
