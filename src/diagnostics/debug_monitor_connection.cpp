#include "diagnostics/debug_monitor_connection.h"

#include <algorithm>
#include <cstring>
#include <new>

#include "capability/cm2/rolling_scramble.h"

namespace roz {

namespace {

constexpr u32 kUdp = 2;
constexpr u32 kMaxDatagramBytes = 1280;

}  // namespace

std::unique_ptr<DebugMonitorConnection> DebugMonitorConnection::Create(u32 address, u16 port,
                                                                       u32 messageType) {
  std::unique_ptr<DebugMonitorConnection> made(new (std::nothrow) DebugMonitorConnection);
  if (made == nullptr || made->socket_.Initialize(kUdp) != kResultOk ||
      made->socket_.Connect(__builtin_bswap32(address), port) != kResultOk) {
    return nullptr;
  }
  const u32 bytes = std::min(made->socket_.GetMaxMessageSize(), kMaxDatagramBytes);
  if (bytes / sizeof(u32) * sizeof(u32) <= sizeof(Header)) return nullptr;
  made->datagram_.resize(bytes / sizeof(u32));
  made->messageType_ = messageType;
  return made;
}

DebugMonitorConnection::~DebugMonitorConnection() {
  socket_.Close();
  socket_.Shutdown();
}

Result DebugMonitorConnection::SendScrambled(const void* data, u32 length) {
  const u32 datagramBytes = u32(datagram_.size() * sizeof(u32));
  const u32 capacity = datagramBytes - sizeof(Header);
  u32* const payload = datagram_.data() + sizeof(Header) / sizeof(u32);
  Header header = {messageNumber_++, length / capacity + (length % capacity != 0), 0, 0};
  RollingScramble scramble(messageType_);

  const u8* next = static_cast<const u8*>(data);
  for (u32 left = length; left != 0; left -= header.payloadBytes, ++header.datagramIndex) {
    header.payloadBytes = std::min(left, capacity);
    std::memcpy(datagram_.data(), &header, sizeof(header));
    std::fill_n(payload, capacity / sizeof(u32), 0);
    std::memcpy(payload, next, header.payloadBytes);
    next += header.payloadBytes;
    scramble.Apply(payload, (header.payloadBytes + 3) / sizeof(u32));
    if (socket_.Send(datagram_.data(), datagramBytes) != datagramBytes) return kResultFailed;
  }
  return kResultOk;
}

Result DebugMonitorConnection::Receive(const char**, u32*) { return kResultNotHandled; }

}  // namespace roz
