#include "encode/kex/task/transport_stuffing.h"

#include <algorithm>
#include <cstring>
#include <iterator>

namespace roz {

namespace {

constexpr u32 kPacketBytes = 188, kPayloadBytes = 184;
constexpr u8 kSyncByte = 0x47, kStartFlag = 0x40, kPidHigh = 0x10;

constexpr u8 kPesStart[] = {0, 0, 1, 0xE0};
constexpr u32 kPesFixedBytes = 9;  // the last of them counts those that follow
constexpr u8 kFillerStart[] = {0, 0, 0, 1, 0x0C};

// What the first stuffing packet repeats: the head of the PES packet that a packet of the video
// begins, or nothing.
struct PesHead {
  const u8* data = nullptr;
  u32 bytes = 0;
};

PesHead FindPesHead(const u8* stream, u32 size, u8 pidLow) {
  const u8 start[] = {kSyncByte, kPidHigh | kStartFlag, pidLow};
  for (u32 at = 0; at + kPacketBytes <= size; at += kPacketBytes) {
    const u8* const packet = stream + at;
    if (!std::equal(start, std::end(start), packet)) continue;
    const u8* const end = packet + kPacketBytes;
    const u8* const pes = std::search(packet + 4, end, kPesStart, std::end(kPesStart));
    if (u32(end - pes) < kPesFixedBytes) return {};
    const u32 bytes = kPesFixedBytes + pes[kPesFixedBytes - 1];
    if (bytes > u32(end - pes) || 4 + bytes + sizeof(kFillerStart) > kPacketBytes) return {};
    return {pes, bytes};
  }
  return {};
}

u8 FindContinuityCounter(const u8* stream, u32 size, u8 pidLow) {
  for (u32 left = size; left >= kPacketBytes; left -= kPacketBytes) {
    const u8* const packet = stream + left - kPacketBytes;
    if ((packet[1] & ~kStartFlag) == kPidHigh && packet[2] == pidLow) return packet[3] & 0xF;
  }
  return 0;
}

}  // namespace

void WriteFillerUnit(u8* end, u32 bytes) {
  u8* const unit = end - bytes;
  u8* const content = std::copy(kFillerStart, std::end(kFillerStart), unit);
  std::fill(content, end - 1, 0xFF);
  end[-1] = 0x80;
}

u32 AppendTransportStuffing(u8* stream, u32 size, u32 capacity, u32 stuffingBytes, u8 pidLow) {
  if (stuffingBytes < kPacketBytes || size > capacity) return size;
  const PesHead pes = FindPesHead(stream, size, pidLow);
  u8 counter = FindContinuityCounter(stream, size, pidLow);

  u32 left = stuffingBytes;
  for (u32 newSize = size; newSize + kPacketBytes <= capacity; newSize += kPacketBytes) {
    u8* const packet = stream + newSize;
    u8* const end = packet + kPacketBytes;
    counter = (counter + 1) & 0xF;
    const u8 head[] = {kSyncByte, kPidHigh, pidLow, u8(0x10 | counter)};
    u8* payload = std::copy(head, std::end(head), packet);

    if (newSize == size && pes.data != nullptr) {
      packet[1] |= kStartFlag;
      payload = std::copy_n(pes.data, pes.bytes, payload);
      left -= u32(end - payload);
      payload = std::copy(kFillerStart, std::end(kFillerStart), payload);
      std::fill(payload, end, 0xFF);
    } else if (left >= kPayloadBytes) {
      std::fill(payload, end, 0xFF);
      left -= kPayloadBytes;
    } else {
      packet[3] |= 0x20;  // an adaptation field
      payload[0] = u8(left - 1);
      payload[1] = 0;
      std::fill(payload + 2, end - 1, 0xFF);
      end[-1] = 0x80;
      left = 0;
    }
    if (left == 0) return newSize + kPacketBytes;
  }
  return size;
}

}  // namespace roz
