#pragma once

#include <span>

#include "core/root_object.h"
#include "core/video/stream_desc.h"
#include "platform/host/d3d9_ddi.h"

namespace roz {

// A surface that is copied as it is, without times or colours.
struct CopySource {
  VideoResource* surface = nullptr;
  FloatRect source, destination;
};

// One Blt of a Direct3D 9 host as its processor takes it. The samples live in it.
class Dx9BltParams : public StreamDesc {
 public:
  Dx9BltParams() = default;
  Dx9BltParams(const Dx9BltParams&) = delete;

  // Out of memory: a sample has no surface, or there are more than 16. Failed: no main picture.
  Result Build(VideoDevice* device, u32 mode, const D3DDDIARG_VIDEOPROCESSBLT& blt,
               const VideoResource* renderTarget);
  Result BuildCopy(VideoDevice* device, u32 mode, std::span<const CopySource> sources,
                   const FloatRect& target);

 private:
  Result AddSample(VideoDevice* device, const DxvaVideoSample& from);
  void TakeUserColors(const VideoDevice& device, const VideoResource& renderTarget,
                      const VideoResource& main);

  SampleDesc samples_[kMaxSamples];
};

}  // namespace roz
