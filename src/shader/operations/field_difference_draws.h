#pragma once

#include "core/forward.h"
#include "core/root_object.h"

// Draws that measure how fields differ, to find out how a film was recorded. Sizes are those of the
// picture that the input shows.
namespace roz {

struct FieldDifferenceOptions {
  bool stepsTexels = false;  // compares with the neighbour of each texel, too
  bool isHalfWidth = false;  // leaves the right half alone
};
// Two maps of the differences between three fields that follow each other.
Result MapFieldDifferences(VideoDevice*, SurfaceBase* firstMap, SurfaceBase* secondMap,
                           SurfaceBase* first, SurfaceBase* second, SurfaceBase* third,
                           const FieldDifferenceOptions&);

// Four by four values become one: a byte or a number, a byte, or a byte above a level.
Result SumBlocks(VideoDevice*, SurfaceBase* to, SurfaceBase* from, u32 width, u32 height,
                 bool toNumbers);
Result FindGreatestOfBlocks(VideoDevice*, SurfaceBase* to, SurfaceBase* from, u32 width,
                            u32 height);
Result MarkBlocksAboveLevel(VideoDevice*, SurfaceBase* to, SurfaceBase* from, u32 width,
                            u32 height);

}  // namespace roz
