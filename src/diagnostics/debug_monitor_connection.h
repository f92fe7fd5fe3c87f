#pragma once

#include <memory>

#include "core/forward.h"
#include "core/root_object.h"

namespace roz {

// Sends messages of any length to a monitor program, scrambled and cut into datagrams.
class DebugMonitorConnection : public RootObject {
 public:
  // The address as settings store it: its first octet in the lowest byte. Null on failure.
  static std::unique_ptr<DebugMonitorConnection> Create(u32 address, u16 port, u32 messageType);

  virtual Result SendScrambled(const void* data, u32 bytes);
};

}  // namespace roz
