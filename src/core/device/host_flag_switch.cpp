#include "core/device/host_flag_switch.h"

#include "core/device/video_device.h"
#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"

namespace roz {

HostFlagSwitch::~HostFlagSwitch() {
  if (counts_[0] != 0) ROZ_LOG(kLogDevice);
}

Result HostFlagSwitch::Switch(VideoDevice* device, bool on, u32 kind) {
  u32& count = counts_[kind != 0 ? 1 : 0];
  if (on) {
    ++count;
    const bool isTesting = device->GetSettingValue(kSetting_EnablePCOMTesting) == 1;
    return isTesting ? device->SetHostFlag(true) : kResultOk;
  }
  if (count == 0) {
    ROZ_LOG(kLogDevice);
    if (kind == 0) return kResultOk;
  } else {
    --count;
  }
  if (kind != 0 && device->IsHostFlagOn()) device->SetHostFlag(false);
  return kResultOk;
}

}  // namespace roz
