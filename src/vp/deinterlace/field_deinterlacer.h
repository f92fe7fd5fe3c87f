#pragma once

#include <memory>

#include "vp/deinterlace/deinterlace_pass.h"

namespace roz {

enum class FieldMethod : u8 {
  Bob,  // lines between those of the current field
  Ma1   // for luma, also out of the previous field where nothing moves
};

// A deinterlacer that remembers nothing. Its passes are the GPU family's, kernels or shaders; only
// shaders can write to a single surface.
class FieldDeinterlacer : public Deinterlacer {
 public:
  FieldDeinterlacer(FieldMethod method, bool usesKernels)
      : method_(method), usesKernels_(usesKernels) {}
  ~FieldDeinterlacer() override;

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
  Result CreatePasses(VideoDevice*);

  const FieldMethod method_;
  const bool usesKernels_;
  std::unique_ptr<DeinterlacePass> lumaPass_, otherPass_;  // made on first use
};

}  // namespace roz
