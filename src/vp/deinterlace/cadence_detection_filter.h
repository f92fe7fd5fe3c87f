#pragma once

#include "core/resource/work_surface.h"
#include "vp/deinterlace/cadence_filter.h"

namespace roz {

// Measures the fields with a compute kernel.
class CadenceDetectionFilter : public CadenceFilter {
 public:
  CadenceDetectionFilter() : CadenceFilter(59) {}

  void ReleaseResources(VideoDevice*) override;

  // Succeeds always, as a field without a decision of its own can still be shown.
  Result ProcessField(VideoDevice*, const PassFieldTable&, bool isOdd);

 private:
  Result CreateResources(VideoDevice*, const VideoResource&, u32 width, u32 height) override;
  Result MeasureField(VideoDevice*, const PassFieldTable&, bool isOdd, u32 turn) override;
  Result ReadMeasures(VideoDevice*, const VideoResource&, u32 turn, Measures*) override;

  WorkSurface results_[2];
};

}  // namespace roz
