#include "d3d9/video/video_process_entries.h"

#include "core/first_form.h"

namespace roz {

static constexpr HResult kNotYet = HResult(0x80004005);

HResult CreateVideoProcessDevice(HostDevice, D3DDDIARG_CREATEVIDEOPROCESSDEVICE*) {
  ROZ_FIRST_FORM();
  return kNotYet;
}

HResult DestroyVideoProcessDevice(HostDevice, void* processor) {
  ROZ_FIRST_FORM();
  return kNotYet;
}

HResult VideoProcessBeginFrame(HostDevice, void* processor) {
  ROZ_FIRST_FORM();
  return kNotYet;
}

HResult VideoProcessEndFrame(HostDevice, const D3DDDIARG_VIDEOPROCESSENDFRAME*) {
  ROZ_FIRST_FORM();
  return kNotYet;
}

HResult SetVideoProcessRenderTarget(HostDevice, const D3DDDIARG_SETVIDEOPROCESSRENDERTARGET*) {
  ROZ_FIRST_FORM();
  return kNotYet;
}

HResult VideoProcessBlt(HostDevice, const D3DDDIARG_VIDEOPROCESSBLT*) {
  ROZ_FIRST_FORM();
  return kNotYet;
}

}  // namespace roz
