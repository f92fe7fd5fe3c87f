#pragma once

#include "platform/rounding.h"
#include "shader/operations/dispatch_rows.h"
#include "shader/operations/shader_pass.h"
#include "vp/test_channel/operation_row.h"

namespace roz {

struct PassGroups {
  u32 across, down = 1;
  u32 dimensions = 2;
};

// A single dispatch of a filter, with constants that go with it. `counted`: what the constants say
// of the threads, if that isn't how they run.
Result RunFilterPass(const OperationCall&, const ShaderDispatchRow&, PassGroups,
                     const ConstantWords&, std::initializer_list<SurfaceBase*>,
                     const ThreadGrid* counted = nullptr);

}  // namespace roz
