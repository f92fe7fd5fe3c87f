#pragma once

#include <memory>
#include <vector>

#include "vp/enhance/common/shader_pass.h"

namespace roz {

// Gives the streams of a request copies in NV12, when the main one is YUY2, so that all filters can
// work on them.
class Yuy2InputConverter : public RootObject {
 public:
  Yuy2InputConverter();
  ~Yuy2InputConverter() override;

  void ReleaseResources(VideoDevice*);

  // All streams show their copies until RestoreStreams, or none when it fails.
  Result ConvertStreams(VideoDevice*, const StreamDesc&);
  void RestoreStreams(const StreamDesc&);

  // One plane of YUY2 to the first one of an NV12 picture whose chroma follows its luma.
  Result ConvertPlane(VideoDevice*, SurfaceBase* from, SurfaceBase* to);

 private:
  struct Copy {
    WorkSurface picture;
    VideoResource* replaced = nullptr;  // the stream's own one
  };

  Result CreateResources(VideoDevice*, const VideoResource& like, u32 count);

  std::unique_ptr<BicubicScaler> scaler_;
  std::vector<Copy> copies_;  // by stream
  u32 replacedCount_ = 0;
  ShaderPass planePass_;
};

}  // namespace roz
