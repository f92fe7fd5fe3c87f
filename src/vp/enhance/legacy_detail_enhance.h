#pragma once

#include "core/float_rect.h"
#include "core/resource/work_surface.h"

namespace roz {

// Sharpens the luma of NV12. On request it first takes out the blocks and the noise around edges
// that strong compression leaves.
class LegacyDetailEnhance : public RootObject {
 public:
  void ReleaseResources(VideoDevice*);

  // A part of the picture, in its own size, to a point of the target.
  Result Run(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect&, FloatPoint);

 private:
  Result RemoveArtefacts(VideoDevice*, VideoResource* from, bool mosquito, bool blocks);
  Result EnhanceLuma(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect&,
                     FloatPoint);

  WorkSurface clean_;  // the picture without artefacts
  WorkSurface mosquitoMap_, blockStatistics_, blockMap_;
};

}  // namespace roz
