#pragma once

#include <memory>

#include "d3d9/services/video_service.h"

namespace roz {

// For measurements: runs one numbered operation on surfaces of the application, as often as it
// wants.
class ShaderTimingTestService : public VideoService {
 public:
  explicit ShaderTimingTestService(const Guid&);
  ~ShaderTimingTestService() override;

  HResult Create(VideoDevice*, const D3DDDIARG_CREATEVIDEOPROCESSDEVICE*) override;
  HResult Destroy(VideoDevice*) override;
  HResult Blt(VideoDevice*, const D3DDDIARG_VIDEOPROCESSBLT*) override;

 private:
  std::unique_ptr<VpOperationHandler> handler_;
};

}  // namespace roz
