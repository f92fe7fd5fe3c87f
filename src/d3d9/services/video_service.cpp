#include "d3d9/services/video_service.h"

#include "core/first_form.h"

namespace roz {

HResult VideoService::Query(ServiceQuery, void* out, DeviceShell*, const void* input) {
  ROZ_FIRST_FORM();
  return {};
}

HResult VideoService::Create(VideoDevice*, const D3DDDIARG_CREATEVIDEOPROCESSDEVICE*) {
  ROZ_FIRST_FORM();
  return {};
}

HResult VideoService::Destroy(VideoDevice*) {
  ROZ_FIRST_FORM();
  return {};
}

HResult VideoService::BeginFrame(VideoDevice*) {
  ROZ_FIRST_FORM();
  return {};
}

HResult VideoService::EndFrame(VideoDevice*) {
  ROZ_FIRST_FORM();
  return {};
}

HResult VideoService::SetRenderTarget(VideoDevice*, const D3DDDIARG_SETVIDEOPROCESSRENDERTARGET*) {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
