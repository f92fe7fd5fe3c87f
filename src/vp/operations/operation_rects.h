#pragma once

#include "core/float_rect.h"
#include "shader/pipeline/shader_pipeline.h"

namespace roz {

// What a scaling reads and writes. In the parameters the source comes first, both as top, bottom,
// left and right.
struct OperationRects {
  static OperationRects FromFloats(const PipelineCall& call) {
    const auto get = [&](u32 index) { return call.GetFloat(index); };
    return {{get(7), get(5), get(8), get(6)}, {get(2), get(0), get(3), get(1)}};
  }
  // A word follows the source there, but not here.
  static OperationRects FromIntegers(const PipelineCall& call) {
    const auto get = [&](u32 index) { return f32(i32(call.GetWord(index))); };
    return {{get(6), get(4), get(7), get(5)}, {get(2), get(0), get(3), get(1)}};
  }

  FloatRect to, from;
};

}  // namespace roz
