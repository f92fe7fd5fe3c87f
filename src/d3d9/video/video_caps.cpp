#include "d3d9/video/video_caps.h"

#include "core/first_form.h"

namespace roz {

HResult QueryShellVideoCaps(DeviceShell*, const VideoCapsRequest*) {
  ROZ_FIRST_FORM();
  return HResult(0x8876086C);
}

}  // namespace roz
