#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

struct PlaneRef {
  VideoResource* resource = nullptr;
  u32 plane = 0;
};

// Raises the colours of a picture of luma and chroma to a power. The buffers hold the matrices to
// RGB and back, three rows of four.
Result LaunchGamma(VideoDevice*, PlaneRef fromLuma, PlaneRef fromChroma, VideoResource* toRgb,
                   VideoResource* fromRgb, f32 gamma, PlaneRef toLuma, PlaneRef toChroma);

// The same for NV12 pictures of a stream; keeps the matrices until the stream's colours change.
class GammaPass : public RootObject {
 public:
  void ReleaseResources(VideoDevice*);
  Result Apply(VideoDevice*, VideoResource* from, f32 gamma, const StreamDesc&, VideoResource* to);

 private:
  struct Matrix {
    VideoResource* buffer = nullptr;
    bool isWritten = false;
    f32 rows[12] = {};
  };
  static Result Update(VideoDevice*, Matrix*, const f32 rows[12]);

  Matrix toRgb_, fromRgb_;
};

}  // namespace roz
