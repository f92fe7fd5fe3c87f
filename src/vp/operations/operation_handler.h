/*
 * Runs one operation, picked by its number, on the caller's surfaces and parameters, and returns
 * its result.
 */
#pragma once

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Numbered operations 21 to 356.
class VpOperationHandler : public RootObject {
 public:
  Result PerformOperation(VideoDevice*, u32 operation, u32 count, VideoResource* const* surfaces,
                          u32* parameters);
};

}  // namespace roz
