#pragma once

#include "core/float_rect.h"
#include "vp/enhance/common/work_surface.h"

namespace roz {

// Sharpens the luma of NV12. Before that it can take out what compression leaves: the noise around
// edges and the edges of blocks.
class LegacyDetailEnhance : public RootObject {
 public:
  void ReleaseResources(VideoDevice*);

  // A part of the picture to a point of the output; where sharpening is off, it is copied.
  Result Run(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect&, FloatPoint);

 private:
  struct Artefacts {
    bool hasNoise = false, hasBlocks = false;
  };

  Artefacts ChooseArtefacts(const VideoDevice&) const;
  Result RemoveArtefacts(VideoDevice*, const VideoResource& from, SurfaceBase* luma,
                         const Artefacts&);
  Result EnhanceLuma(VideoDevice*, VideoResource* to, SurfaceBase* luma, const FloatRect&,
                     FloatPoint);

  WorkSurface clean_;              // the picture without artefacts
  WorkSurface noise_;              // where it is noisy, at half the size
  WorkSurface blocks_, blockMap_;  // and where it has blocks, at an eighth
};

}  // namespace roz
