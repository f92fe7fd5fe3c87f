#include "core/os/socket.h"

#include <algorithm>

#include "core/log/log_categories.h"
#include "core/log/trace_logger.h"
#include "platform/os.h"

namespace roz {
namespace {

constexpr u32 kTcp = 1;
constexpr u32 kUdp = 2;
constexpr u32 kNoAddress = 0xFFFFFFFF;

}  // namespace

Socket::~Socket() {
  if (handle_ != -1) ROZ_LOG(kLogOs);
  Close();
}

Result Socket::Initialize(u32 mode) {
  if (mode != kTcp && mode != kUdp) return kResultFailed;
  mode_ = mode;
  return kResultOk;
}

void Socket::Shutdown() {
  Close();
  mode_ = 0;
}

Result Socket::Connect(u32 address, u16 port) {
  if (mode_ == 0 || address == kNoAddress) return kResultFailed;
  Close();
  handle_ = os::OpenSocket(mode_ == kUdp, address, port);
  return handle_ != -1 ? kResultOk : kResultFailed;
}

Result Socket::ConnectByName(const char* address, u16 port) {
  u32 parsed = 0;
  return os::ParseAddress(address, &parsed) ? Connect(parsed, port) : kResultFailed;
}

void Socket::Close() {
  if (handle_ != -1) os::CloseSocket(handle_);
  handle_ = -1;
}

u32 Socket::Send(const void* data, u32 bytes) {
  return handle_ != -1 ? u32(std::max(os::SendToSocket(handle_, data, bytes), 0)) : 0;
}

u32 Socket::Receive(void* data, u32 bytes) {
  if (handle_ == -1) return 0;
  return u32(std::max(os::ReceiveFromSocket(handle_, data, bytes, mode_ == kTcp), 0));
}

u32 Socket::GetMaxMessageSize() {
  if (mode_ != kUdp) ROZ_LOG(kLogOs);
  return handle_ != -1 ? os::GetLargestDatagram(handle_) : 0;
}

}  // namespace roz
