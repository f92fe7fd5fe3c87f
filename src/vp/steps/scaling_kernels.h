#pragma once

#include "core/float_rect.h"
#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// The polyphase filters: eight taps for luma, four for chroma.
struct PolyphaseLaunch {
  FloatRect toRect, fromRect;
  f32 ratios[2] = {1, 1};  // source size by target size
  f32 sourceRows = 0;      // that a work group reads
  u32 rowsPerItem = 1;     // that an item writes
  u32 global[2] = {}, local[2] = {};
  u32 localBytes = 0;
};
Result LaunchPolyphaseFilterY(VideoDevice*, VideoResource* to, VideoResource* from,
                              VideoResource* horizontalTable, VideoResource* verticalTable,
                              const PolyphaseLaunch&);
Result LaunchPolyphaseFilterUV(VideoDevice*, VideoResource* to, VideoResource* from,
                               VideoResource* horizontalTable, VideoResource* verticalTable,
                               const PolyphaseLaunch&);

// Twice the size along edges, in two steps: luma upwards into a picture that lies on its side, then
// luma sideways together with chroma and the conversion of colours.
Result LaunchDirVertScale(VideoDevice*, VideoResource* to, VideoResource* from, f32 slope,
                          f32 offset);

struct DirectionalStep {
  FloatRect toRect;
  f32 gamma = 1, slope = 33, offset = 199.5f, bilinear = 0;
  bool besideOriginal = false;  // to compare
};
Result LaunchDirHorzScaleCsc(VideoDevice*, VideoResource* to, VideoResource* fromLuma,
                             VideoResource* fromChroma, VideoResource* matrix,
                             const DirectionalStep&);

}  // namespace roz
