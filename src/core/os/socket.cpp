#include "core/os/socket.h"

#include "core/first_form.h"

namespace roz {

Result Socket::Initialize(u32 mode) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result Socket::Connect(u32 address, u16 port) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result Socket::ConnectByName(const char* address, u16 port) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result Socket::Send(const void* data, u32 bytes) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

Result Socket::Receive(void* data, u32 bytes) {
  ROZ_FIRST_FORM();
  return kResultOk;
}

u32 Socket::GetMaxMessageSize() {
  ROZ_FIRST_FORM();
  return {};
}

void Socket::Close() { ROZ_FIRST_FORM(); }

void Socket::Shutdown() { ROZ_FIRST_FORM(); }

}  // namespace roz
