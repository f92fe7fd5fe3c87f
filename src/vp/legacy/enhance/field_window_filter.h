#pragma once

#include "shader/passes/deinterlace_pass.h"
#include "vp/enhance/common/shader_pass.h"

namespace roz {

// Deinterlaces out of five fields. For each parity it remembers what it found about the fields
// before.
class FieldWindowFilter : public Deinterlacer {
 public:
  void ReleaseResources(VideoDevice*) override;
  bool CheckLayoutFlags(VideoDevice*) override;
  void GatherViews(PassFieldTable*, VideoResource* output, const StreamDesc&) override;
  Result Execute(VideoDevice*, const PassFieldTable&, const FloatRect&, const FloatPoint*,
                 bool secondField) override;
  Result UpdateMotionMaps(VideoDevice*, const PassFieldTable&, const FloatRect&, const FloatPoint*,
                          bool) override {
    return kResultOk;
  }

 private:
  struct Parity {
    Parity();

    ShaderPass statistics, gradients, luma, chroma;
    WorkSurface histories[2];
  };

  Result Prepare(VideoDevice*, const SurfaceBase& field, u32 outputPitch);
  Result RenderLuma(VideoDevice*, const PassFieldTable&, bool secondField);
  Result RenderChroma(VideoDevice*, const PassFieldTable&, u32 plane, bool secondField);

  Parity parities_[2];
  WorkSurface gradients_, vectors_, statistics_;
  u32 width_ = 0, height_ = 0, pitch_ = 0;  // of a field, and of the output; 0: nothing is there
  u32 fieldCount_ = 0;                      // so far
};

}  // namespace roz
