#pragma once

#include <memory>
#include <vector>

#include "core/resource/kept_resource.h"
#include "d3d9/services/video_service.h"
#include "d3d9/video/processing_descriptors.h"

namespace roz {

// Knows from one Blt to the next whether the video goes on.
class BltTimes {
 public:
  void Mark(const DxvaVideoSample& main, StreamDesc&);  // a picture once more, or a jump

 private:
  i64 last_ = 0;
  u32 lastResource_ = 0, lastSubResource_ = 0;  // 0: there was none
};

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
  std::unique_ptr<VideoProcessor> CreateProcessor(VideoDevice*) const;
  Result Draw(VideoDevice*, const D3DDDIARG_VIDEOPROCESSBLT&);

  const u32 instanceNumber_;  // within the process
  ProcessorQueryInfo description_;
  KeptResource target_;
  std::unique_ptr<VideoProcessor> processor_;
  std::unique_ptr<VideoProcessor> comparison_;  // for the split screen; made when it first shows
  std::vector<VideoResource*> usedSurfaces_;    // of one Blt; kept so that none allocates
  BltTimes times_;
};

}  // namespace roz
