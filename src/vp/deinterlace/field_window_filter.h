#pragma once

#include "shader/operations/shader_pass.h"
#include "vp/deinterlace/deinterlace_pass.h"

namespace roz {

// Deinterlaces out of five fields: it finds edges and the motion along them, and remembers both
// from field to field.
class FieldWindowFilter : public Deinterlacer {
 public:
  FieldWindowFilter();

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
  // For the fields of one parity, so that their constants stay
  struct Passes {
    Passes();
    ShaderPass gradients, vectors, chroma, statistics;
    WorkSurface history[2];  // in turns, each for two runs
  };

  Result CreateResources(VideoDevice*, const SurfacePlanes& field, u32 pitch);
  Result RenderLuma(VideoDevice*, const PassFieldTable&, SurfaceBase* output, u32 parity);
  Result RenderChroma(VideoDevice*, const PassFieldTable&, u32 plane, u32 parity);

  Passes passes_[2];
  WorkSurface gradients_, vectors_, statistics_;
  u32 width_ = 0, height_ = 0, pitch_ = 0;  // of the field; elements of the output
  u32 runCount_ = 0;
};

}  // namespace roz
