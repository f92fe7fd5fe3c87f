#pragma once

#include <memory>

#include "d3d9/services/video_service.h"

namespace roz {

// The video processor behind the published GUIDs and four private ones.
class Dx9VideoProcessor : public VideoService {
 public:
  explicit Dx9VideoProcessor(const Guid&);
  ~Dx9VideoProcessor() override;

  HResult Query(ServiceQuery, void* out, DeviceShell*, const void* input) override;
  HResult Create(VideoDevice*, const D3DDDIARG_CREATEVIDEOPROCESSDEVICE*) override;
  HResult Destroy(VideoDevice*) override;
  HResult SetRenderTarget(VideoDevice*, const D3DDDIARG_SETVIDEOPROCESSRENDERTARGET*) override;
  HResult Blt(VideoDevice*, const D3DDDIARG_VIDEOPROCESSBLT*) override;

 private:
  std::unique_ptr<K100VideoProcess> processor_;
};

}  // namespace roz
