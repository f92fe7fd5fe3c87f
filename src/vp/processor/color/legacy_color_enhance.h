#pragma once

#include "vp/processor/color/color_regions.h"
#include "vp/processor/color/fleshtone_enhancer.h"

namespace roz {

// Changes the colours of NV12 as the user wants: more vivid or turned by ranges, skin more natural,
// white more blue.
class LegacyColorEnhance : public RootObject {
 public:
  LegacyColorEnhance();

  void ReleaseResources(VideoDevice*);

  // Chroma comes from `from`, luma from another picture of its size. The part that the rectangle
  // covers goes to the same place of the output.
  Result Run(VideoDevice*, VideoResource* to, VideoResource* from, VideoResource* luma,
             const FloatRect&, FloatPoint);

 private:
  Result Prepare(VideoDevice*);
  const ColorRegions& UpdateVibrance(const VideoDevice&);
  const ColorRegions& UpdateStretch(const VideoDevice&);

  ColorRegions vibrance_ = kVibranceRegions, stretch_ = kStretchRegions;
  f32 vibranceLevel_ = 0.5f;  // that the gains follow

  ColorRegionLut regions_;
  FleshtoneEnhancer fleshTone_;
  WorkSurface fleshToneTable_, white_;
  ShaderPass pass_;
};

}  // namespace roz
