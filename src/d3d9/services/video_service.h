#pragma once

#include "core/forward.h"
#include "core/root_object.h"
#include "platform/types.h"

namespace roz {

enum class ServiceQuery {
  DeviceGuidCount,
  DeviceGuids,
  RenderTargetFormatCount,
  RenderTargetFormats,
  SubStreamFormatCount,
  SubStreamFormats,
  ProcessorCaps,
  ProcAmpRange,
  FilterPropertyRange
};  // in the host's order

// One for each processor GUID: CreateVideoProcessService(guid) in service_factory.
class VideoService : public RootObject {
 public:
  virtual HResult Query(ServiceQuery, void* out, DeviceShell*, const void* input);
  virtual HResult Create(VideoDevice*, const D3DDDIARG_CREATEVIDEOPROCESSDEVICE*);
  virtual HResult Destroy(VideoDevice*);
  virtual HResult BeginFrame(VideoDevice*);
  virtual HResult EndFrame(VideoDevice*);
  virtual HResult SetRenderTarget(VideoDevice*, const D3DDDIARG_SETVIDEOPROCESSRENDERTARGET*);
  virtual HResult Blt(VideoDevice*, const D3DDDIARG_VIDEOPROCESSBLT*) = 0;
};

}  // namespace roz
