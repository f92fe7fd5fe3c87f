#pragma once

#include "core/root_object.h"

namespace roz {

class Socket : public RootObject {
 public:
  Result Initialize(u32 mode /*1 TCP, 2 UDP*/);
  Result Connect(u32 address, u16 port);
  Result ConnectByName(const char* address, u16 port);
  Result Send(const void* data, u32 bytes);
  Result Receive(void* data, u32 bytes);
  u32 GetMaxMessageSize();
  void Close();
  void Shutdown();
};

}  // namespace roz
