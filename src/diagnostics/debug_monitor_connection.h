#pragma once

#include <memory>
#include <span>
#include <vector>

#include "core/os/socket.h"
#include "core/root_object.h"

namespace roz {

// Sends messages of any length to a diagnostics program, cut into scrambled datagrams of one size.
class DebugMonitorConnection : public RootObject {
 public:
  // The address has the network's byte order in memory: 0x0100007F is 127.0.0.1. Null on failure.
  static std::unique_ptr<DebugMonitorConnection> Create(u32 address, u16 port, u32 messageType);
  ~DebugMonitorConnection() override;

  // Fails at the first datagram that does not go out whole.
  virtual Result SendScrambled(const void* data, u32 length);
  // kResultNotHandled: no message is there. The program never answers, so none ever is.
  virtual Result Receive(const char** data, u32* length);

 protected:
  DebugMonitorConnection() = default;

 private:
  struct Header {
    u32 messageNumber, datagramCount, datagramIndex, payloadBytes;
  };

  Socket socket_;
  std::vector<u32> datagram_;
  u32 messageNumber_ = 0, messageType_ = 0;
};

}  // namespace roz
