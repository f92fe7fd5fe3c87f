#pragma once

#include <vector>

#include "vp/compose/compose_step.h"

namespace roz {

class PcomBltRequestList;

// Draws steps with shaders. Steps that show the same layers in different places become one draw.
class PassStepRenderer : public StepRenderer {
 public:
  bool CanDraw(u32 passId) const override { return GetStackOfPass(passId).has_value(); }
  Result Prepare(VideoDevice*, std::span<const ComposeStep>, const PcomBltRequestList&,
                 const ComposeTarget&) override;
  Result Draw(VideoDevice*, u32 step, const StepContent&, const ComposeFrameValues&) override;
  void Release(VideoDevice*) override;

 private:
  void MergeSteps();
  Result StoreVertices(VideoDevice*, std::span<const u8> bytes);

  std::span<const ComposeStep> steps_;
  std::vector<std::vector<u32>> starts_;  // first vertices by step; none: another step draws them
  VideoResource* vertices_ = nullptr;     // a quad for each step
};

}  // namespace roz
