#pragma once

#include "core/forward.h"
#include "vp/enhance/common/work_surface.h"

namespace roz {

// Converts planes between the layouts of 8 and 16 bits, and gives the streams of a request copies
// of their pictures in another format. Copies stay: a picture that comes again is not converted
// again, whatever its place among the streams.
class ComputePassCache : public RootObject {
 public:
  void ReleaseResources(VideoDevice*);

  // All streams, or the main one, then show their copies until RestoreStreams; some may even when
  // it fails.
  Result SubstituteStreams(VideoDevice*, const StreamDesc&, ResourceFormat);
  void RestoreStreams(const StreamDesc&);

  // One plane, or both planes of a picture
  Result ConvertPlane(VideoDevice*, SurfaceBase* to, SurfaceBase* from);
  Result ConvertPlanes(VideoDevice*, VideoResource* to, VideoResource* from);

 private:
  struct Copy {
    bool IsOf(const SampleDesc&, ResourceFormat) const;

    WorkSurface picture;
    i64 time = 0;  // with the source, what it shows; 0: nothing that is known
    const VideoResource* source = nullptr;
    bool isTaken = false;  // by a stream of this request
  };
  static constexpr u32 kCopies = 16;

  Copy* FindFreeCopy(const VideoResource& like, ResourceFormat);
  Result MakeCopy(VideoDevice*, Copy*, const SampleDesc&, ResourceFormat);
  Result ConvertPicture(VideoDevice*, VideoResource* to, VideoResource* from);
  Result EnsureThreads(VideoDevice*, u32 width, u32 height);

  Copy copies_[kCopies];
  VideoResource* replaced_[kCopies] = {};  // by stream: its own picture, as long as a copy is there
  WorkSurface threads_;                    // constants, by the first plane that was converted
};

}  // namespace roz
