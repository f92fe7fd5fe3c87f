#pragma once

#include "d3d9/services/video_service.h"

namespace roz {

// Brings requests of applications to the compute runtime, also over surfaces of Direct3D 9.
class ComputeService : public VideoService {
 public:
  using VideoService::VideoService;
  HResult Blt(VideoDevice*, const D3DDDIARG_VIDEOPROCESSBLT*) override;
};

}  // namespace roz
