#pragma once

#include "d3d9/services/video_service.h"

namespace roz {

// For tools: which features would run on a made-up platform. The device keeps that platform.
class CapabilitySimulationService : public VideoService {
 public:
  using VideoService::VideoService;
  HResult Blt(VideoDevice*, const D3DDDIARG_VIDEOPROCESSBLT*) override;
};

}  // namespace roz
