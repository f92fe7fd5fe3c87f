#pragma once

#include "core/forward.h"
#include "core/root_object.h"
#include "vp/test_channel/operation_row.h"

namespace roz {

// Runs single steps of picture processing by their number, 1 to 356, on surfaces and parameters of
// the caller. Applications use it to test and to measure them; no video goes this way.
class VpOperationHandler : public RootObject {
 public:
  // parameterBytes: what the caller knows to be there.
  Result PerformOperation(VideoDevice*, u32 operation, u32 count, VideoResource* const* surfaces,
                          u32* parameters, u32 parameterBytes = 0xFFFFFFFF);

 private:
  const OperationRow* FindRow(const VideoDevice&, u32 operation) const;
};

}  // namespace roz
