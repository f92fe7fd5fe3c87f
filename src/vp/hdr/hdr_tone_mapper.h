#pragma once

#include "core/float_rect.h"
#include "vp/hdr/gamut_conversion.h"
#include "vp/passes/scene_change_detector.h"

namespace roz {

// The second of two passes: brings half floats into the range of the display. It can also make a
// table that does so by the tones of each picture, for the first pass.
class HdrToneMapper {
 public:
  // isBypassed: the tones fit as they are.
  Result Run(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect& toRect,
             const FloatRect& fromRect, bool isBypassed, const HdrMetadataRecord& stream,
             const HdrMetadataRecord& display);

  // The table is valid until the next call.
  Result GenerateDynamicLut(VideoDevice*, VideoResource* picture, const HdrMetadataRecord& display,
                            VideoResource** toneTable);

 private:
  Result DrawGraphs(VideoDevice*, VideoResource* picture);

  SceneChangeDetector detector_;
  WorkSurface analysis_, toneTable_;
  GamutBuffers gamut_;
};

}  // namespace roz
