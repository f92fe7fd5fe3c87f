#pragma once

#include "core/float_rect.h"
#include "vp/processor/color/coefficient_work_item.h"

namespace roz {

// Changes the colours of NV12 by a table over all chroma pairs: more vivid, skin more natural,
// white more blue.
class ChromaLutFilter : public CoefficientWorkItem {
 public:
  // A part of `from` to a point of the output, with the luma of another picture. Writes nothing
  // when nothing is wanted.
  Result Execute(VideoDevice*, VideoResource* to, VideoResource* from, VideoResource* luma,
                 const FloatRect&, FloatPoint);
};

}  // namespace roz
