/*
 * Makes one vector field for each picture level and one finer, each with about half the columns
 * and rows and half the vector scale of the one before, or none at all when an allocation fails.
 */
#include "vp/enhance/motion/vector_pyramid.h"

#include "core/make.h"
#include "core/resource/resource_create_desc.h"
#include "platform/rounding.h"

namespace roz {

Result VectorPyramid::Create(VideoDevice* device, u32 width, u32 height, u32 levels) {
  Release();
  const auto makeEven = [](u32 count) { return RoundUp(count, 2); };
  // Example: 720 by 480 gives 90 by 60 blocks, then 46 by 30, 24 by 16 and 12 by 8. Rounding up to
  // even keeps at least two each way.
  u32 columns = makeEven(DivideUp(width, 8)), rows = makeEven(DivideUp(height, 8));
  f32 scale = 2;
  for (u32 entry = kFine; entry <= levels; ++entry) {
    std::unique_ptr<MotionVectorBuffer> field = Make<MotionVectorBuffer>();
    Result result = field != nullptr ? kResultOk : kResultOutOfMemory;
    if (field != nullptr) {
      field->columns = columns;
      field->scale = scale;
      for (WorkSurface* const surface : {&field->vectors, &field->information}) {
        if (result != kResultOk) break;
        result = surface->Ensure(device, columns, rows, ResourceFormat::XRGB8888,
                                 {.heapType = kHeapPreferLocal});
      }
    }
    if (result != kResultOk) {
      Release();
      return result;
    }
    fields_.push_back(std::move(field));
    columns = makeEven(columns / 2);
    rows = makeEven(rows / 2);
    scale /= 2;
  }
  return kResultOk;
}

}  // namespace roz
