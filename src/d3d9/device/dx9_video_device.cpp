#include "d3d9/device/dx9_video_device.h"

#include "core/first_form.h"

namespace roz {

VideoDevice* CreateDx9VideoDevice(HostDevice, DeviceShell*) {
  ROZ_FIRST_FORM();
  return nullptr;
}

void DestroyDx9VideoDevice(VideoDevice*) { ROZ_FIRST_FORM(); }

void FillDx9DeviceFunctions(VideoDevice*, void** deviceFunctions) { ROZ_FIRST_FORM(); }

}  // namespace roz
