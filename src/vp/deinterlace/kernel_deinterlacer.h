#pragma once

#include "vp/deinterlace/motion_adaptive_deinterlacer.h"

namespace roz {

// Deinterlaces with kernels. Each field's motion goes to a new map, which the next two fields read.
class KernelDeinterlacer : public MotionAdaptiveDeinterlacer {
 public:
  using MotionAdaptiveDeinterlacer::MotionAdaptiveDeinterlacer;

  bool CheckLayoutFlags(VideoDevice*) override { return false; }  // kernels write fields
  Result Execute(VideoDevice*, const PassFieldTable&, const FloatRect&, const FloatPoint*,
                 bool secondField) override;
  Result UpdateMotionMaps(VideoDevice*, const PassFieldTable&, const FloatRect&, const FloatPoint*,
                          bool secondField) override;

 private:
  Result RunPasses(VideoDevice*, const PassFieldTable&, const FloatRect&, const FloatPoint*,
                   bool secondField, bool onlyMaps);

  // Which of three maps is the previous field's; the current one's and the new one follow it.
  u32 previousMap_ = 0;
};

}  // namespace roz
