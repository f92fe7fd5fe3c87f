#pragma once

#include "shader/operations/shader_pass.h"
#include "vp/passes/stream_copies.h"

namespace roz {

// Converts planes between the layouts of 8 and 16 bits, and gives streams copies in such a layout.
class PlaneLayoutConverter : public StreamCopies {
 public:
  void ReleaseResources(VideoDevice*);

  // One plane, or both planes of a picture
  Result ConvertPlane(VideoDevice*, SurfaceBase* to, SurfaceBase* from);
  Result ConvertPlanes(VideoDevice*, VideoResource* to, VideoResource* from);

 private:
  bool NeedsCopy(const VideoDevice&, const VideoResource&, ResourceFormat) const override;
  Result ConvertPicture(VideoDevice*, VideoResource* to, VideoResource* from) override;

  ConstantBlock threads_;  // constants, by the first plane that was converted
};

}  // namespace roz
