#include "d3d9/overlay/overlay_entries.h"

#include "core/first_form.h"

namespace roz {

static constexpr HResult kNotYet = HResult(0x80004005);

HResult CreateOverlay(HostDevice, void* arguments) {
  ROZ_FIRST_FORM();
  return kNotYet;
}

HResult UpdateOverlay(HostDevice, const void* arguments) {
  ROZ_FIRST_FORM();
  return kNotYet;
}

HResult FlipOverlay(HostDevice, const void* arguments) {
  ROZ_FIRST_FORM();
  return kNotYet;
}

HResult GetOverlayColorControls(HostDevice, void* arguments) {
  ROZ_FIRST_FORM();
  return kNotYet;
}

HResult SetOverlayColorControls(HostDevice, const void* arguments) {
  ROZ_FIRST_FORM();
  return kNotYet;
}

HResult DestroyOverlay(HostDevice, const void* arguments) {
  ROZ_FIRST_FORM();
  return kNotYet;
}

}  // namespace roz
