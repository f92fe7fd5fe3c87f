#pragma once

#include "core/resource/work_surface.h"
#include "vp/deinterlace/cadence_filter.h"

namespace roz {

// Measures the fields with pixel shaders.
class CadenceShaderFilter : public CadenceFilter {
 public:
  CadenceShaderFilter() : CadenceFilter(22) {}

  void ReleaseResources(VideoDevice*) override;

  Result Execute(VideoDevice* device, const PassFieldTable& fields, bool secondField) {
    return DecideField(device, fields, secondField);
  }

 private:
  Result CreateResources(VideoDevice*, const VideoResource&, u32 width, u32 height) override;
  Result MeasureField(VideoDevice*, const PassFieldTable&, bool secondField, u32 turn) override;
  Result ReadMeasures(VideoDevice*, const VideoResource&, u32 turn, Measures*) override;

  // A value for each block of 64 by 64.
  struct BlockMeasures {
    WorkSurface combs, moving;  // numbers, to be added
    WorkSurface greatest;       // bytes
  };

  WorkSurface combMap_, motionMap_, quarter_, sixteenth_;
  BlockMeasures blocks_[2];
};

}  // namespace roz
