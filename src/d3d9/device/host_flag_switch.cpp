#include "d3d9/device/host_flag_switch.h"

#include "core/first_form.h"

namespace roz {

Result HostFlagSwitch::Switch(VideoDevice*, bool on, u32 kind) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

bool HostFlagSwitch::IsActive() const {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
