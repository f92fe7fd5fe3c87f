#pragma once

#include "core/first_form.h"
#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

class FrameHistory;

// Makes pictures between those of a film.
class FrcBase : public RootObject {
 public:
  void ReleaseResources(VideoDevice*) { ROZ_FIRST_FORM(); }
  Result Render(VideoDevice*, FrameHistory*, VideoResource* to, VideoResource* from,
                const FloatRect&, u32 cadence, u32 phase, f32 strength) {
    ROZ_FIRST_FORM();
    return kResultFailed;
  }
  void SetEnabled(bool) { ROZ_FIRST_FORM(); }
  void Reset() { ROZ_FIRST_FORM(); }
  bool IsNewFramePhase(u32 /*cadence*/, u32 /*phase*/) const { return true; }
  u32 GetFrameDelay(u32 /*cadence*/) const { return 0; }
  u32 GetVersion() const { return 1; }
};

}  // namespace roz
