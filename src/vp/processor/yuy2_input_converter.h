#pragma once

#include <memory>

#include "shader/operations/shader_pass.h"
#include "vp/passes/stream_copies.h"

namespace roz {

// Gives the streams of a request copies in NV12, when the main one is YUY2, so that all filters can
// work on them.
class Yuy2InputConverter : public StreamCopies {
 public:
  Yuy2InputConverter();
  ~Yuy2InputConverter() override;

  void ReleaseResources(VideoDevice*);

  Result ConvertStreams(VideoDevice*, const StreamDesc&);  // until RestoreStreams

  // One plane of YUY2 to the first one of an NV12 picture whose chroma follows its luma.
  Result ConvertPlane(VideoDevice*, SurfaceBase* from, SurfaceBase* to);

 private:
  bool NeedsCopy(const VideoDevice&, const VideoResource&, ResourceFormat) const override;
  Result ConvertPicture(VideoDevice*, VideoResource* to, VideoResource* from) override;

  std::unique_ptr<PictureConverter> scaler_;
  ShaderPass planePass_;
};

}  // namespace roz
