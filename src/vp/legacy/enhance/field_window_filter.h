#pragma once

#include "core/first_form.h"
#include "shader/passes/deinterlace_pass.h"

namespace roz {

// Deinterlaces out of five fields.
class FieldWindowFilter : public Deinterlacer {
 public:
  void ReleaseResources(VideoDevice*) override { ROZ_FIRST_FORM(); }
  bool CheckLayoutFlags(VideoDevice*) override { return false; }
  void GatherViews(PassFieldTable*, VideoResource*, const StreamDesc&) override {
    ROZ_FIRST_FORM();
  }
  Result Execute(VideoDevice*, const PassFieldTable&, const FloatRect&, const FloatPoint*,
                 bool) override {
    ROZ_FIRST_FORM();
    return kResultFailed;
  }
  Result UpdateMotionMaps(VideoDevice*, const PassFieldTable&, const FloatRect&, const FloatPoint*,
                          bool) override {
    return kResultOk;
  }
};

}  // namespace roz
