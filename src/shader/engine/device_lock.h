#pragma once

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

// A batch of 5,000 words on writer 0. Locks nothing, never nested.
class DeviceLock {
 public:
  explicit DeviceLock(VideoDevice*);
  ~DeviceLock();
  DeviceLock(const DeviceLock&) = delete;
};

}  // namespace roz
