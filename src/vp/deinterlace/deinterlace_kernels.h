#pragma once

#include "vp/deinterlace/deinterlace_pass.h"

namespace roz {

enum class DeinterlaceKernel : u8 { Bob, Ma1, Ma2Luma, Ma2Chroma, Caf7y, MotionMap };

// Makes the missing lines of a field, or the next motion map. The set's surfaces: 0 the current
// field, 1 the previous and 3 the next one; 5 the current motion map, 7 the previous and 6 the new
// one, 8 to 10 the same for chroma in the order current, new, previous; 11 the output.
class DeinterlaceOclPass : public DeinterlacePass {
 public:
  explicit DeinterlaceOclPass(DeinterlaceKernel kernel) : kernel_(kernel) {}

  Result Render(VideoDevice*, const PassSurfaceSet&, const FloatRect&, FloatPoint,
                bool secondField) override;

 private:
  const DeinterlaceKernel kernel_;
};

// The current field and its neighbours, of the plane with this index, and their places in the
// output. A missing neighbour or output stays empty.
void FillFieldSurfaces(PassSurfaceSet*, VideoResource* output, VideoResource* previous,
                       VideoResource* current, VideoResource* next, u32 plane, bool oddField);

}  // namespace roz
