#pragma once

#include "platform/types.h"

namespace roz {

// The host allocations behind a plane, as the front end that made them names them to its host.
class AllocationHandles {
 public:
  virtual ~AllocationHandles() = default;
  virtual u32 GetHandleCount() const = 0;
  virtual u32 GetHandle(u32 index) const = 0;
};

}  // namespace roz
