#include "encode/xep/header/intra_refresh_window.h"

namespace roz {

IntraRefreshWindow ComputeIntraRefreshWindow(IntraRefreshState& state, u32 width, u32 blockSize,
                                             bool deblocks) {
  if (state.mode == 0 || state.period == 0) return {};
  const bool hasIdrPeriod = state.idrPeriod != 0;
  const u32 cycle =
      hasIdrPeriod && state.idrPeriod <= state.period ? state.idrPeriod : state.period;
  const u32 index = hasIdrPeriod ? state.position : state.pictureCount % state.period;

  if (state.mode == 1) {
    const bool isCycleOver =
        hasIdrPeriod ? index >= cycle && index < state.idrPeriod : state.pictureCount >= cycle;
    if (state.isStopped || isCycleOver) return {};
  } else {
    if (state.isIdrRequested) state.isStopped = false;
    if (hasIdrPeriod && cycle < state.idrPeriod && (index + 1) % state.idrPeriod == 0) {
      state.isIdrRequested = true;
    }
  }

  u32 count = width / (blockSize * cycle);
  const u32 start = count * index;
  const bool isLast = (index + 1) % cycle == 0;
  if (isLast && width % (blockSize * cycle) != 0) count = width / blockSize - start - 1;
  return {2, start, deblocks ? count + 1 : count};
}

}  // namespace roz
