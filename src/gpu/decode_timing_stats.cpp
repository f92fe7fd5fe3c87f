#include "gpu/decode_timing_stats.h"

#include "core/first_form.h"

namespace roz {

DecodeTimingStats::DecodeTimingStats() { ROZ_FIRST_FORM(); }

void DecodeTimingStats::Update(VideoDevice*) { ROZ_FIRST_FORM(); }

u32 GetStreamFrameRateEstimate(const DecodeTimingStats&, VideoDevice*) {
  ROZ_FIRST_FORM();
  return {};
}

}  // namespace roz
