#pragma once

#include "core/root_object.h"

namespace roz {

// One connection to a diagnostics program: Initialize, Connect, Send and Receive, Close, Shutdown.
class Socket : public RootObject {
 public:
  ~Socket() override;

  Result Initialize(u32 mode);  // 1 TCP, 2 UDP
  void Shutdown();

  Result Connect(u32 address, u16 port);                // in the host's byte order
  Result ConnectByName(const char* address, u16 port);  // "127.0.0.1"
  void Close();

  // How many bytes; 0 is a failure. TCP receives all that was asked for, unless the peer closes.
  u32 Send(const void* data, u32 bytes);
  u32 Receive(void* data, u32 bytes);
  u32 GetMaxMessageSize();  // UDP only

 private:
  u32 mode_ = 0;  // 0: not initialised
  i32 handle_ = -1;
};

}  // namespace roz
