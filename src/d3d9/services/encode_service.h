#pragma once

#include <memory>

#include "d3d9/services/video_service.h"

namespace roz {

// Brings commands to one of the encoder interfaces, whose number comes as the width of the video.
class EncodeService : public VideoService {
 public:
  explicit EncodeService(const Guid&);
  ~EncodeService() override;

  HResult Create(VideoDevice*, const D3DDDIARG_CREATEVIDEOPROCESSDEVICE*) override;
  HResult Destroy(VideoDevice*) override;
  HResult Blt(VideoDevice*, const D3DDDIARG_VIDEOPROCESSBLT*) override;

 private:
  std::unique_ptr<EncodeInterfaceFactory> interface_;
};

}  // namespace roz
