#include "vp/compose/stream_history.h"

#include "core/first_form.h"

namespace roz {

void PcomStreamHistory::Release(VideoDevice*) { ROZ_FIRST_FORM(); }

Result PcomStreamHistory::PcomTraceBlt(VideoDevice*, VideoResource* from, VideoResource* to,
                                       const PcomFrameTiming&) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

}  // namespace roz
