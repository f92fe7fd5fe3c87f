#pragma once

#include "core/forward.h"
#include "platform/types.h"

namespace roz {

// A batch on the main engine's writer, open for as long as the lock lives. All GPU work of one
// operation stands inside one. It keeps no other thread out and must not be nested.
class DeviceLock {
 public:
  explicit DeviceLock(VideoDevice* device);
  ~DeviceLock();
  DeviceLock(const DeviceLock&) = delete;

 private:
  VideoDevice* const device_;
  CommandWriter* const writer_;  // null: the lock does nothing
};

}  // namespace roz
