#include "standin/gpu.h"

#include <cstring>
#include <utility>

#include "gpu/commands/packets.h"

namespace roz {

namespace {

u64 AddressOf(u32 low, u32 high) { return u64(high & 0xFFFF) << 32 | low; }

}  // namespace

void Gpu::Run(u32 engineKind, std::span<const u32> words) {
  const auto handler = handlers_.find(engineKind);
  if (handler != handlers_.end()) return handler->second(words);
  if (engineKind != kEngineMain) return;

  while (!words.empty()) {
    const u32 header = words[0];
    const bool isPacket = header >> 30 == 3;
    const size_t size = isPacket ? ((header >> 16) & 0x3FFF) + 2 : 1;
    if (size > words.size()) return;
    if (isPacket) RunPacket((header >> 8) & 0xFF, words.first(size));
    words = words.subspan(size);
  }
}

void Gpu::SetHandler(u32 engineKind, Handler handler) {
  handlers_[engineKind] = std::move(handler);
}

void Gpu::RunPacket(u32 opcode, std::span<const u32> packet) {
  const bool isRelease = opcode == kPacketReleaseMemory;
  if (!(isRelease || opcode == kPacketEndOfPipe) || packet.size() < 6) return;

  constexpr u32 kSelectClock = 3;
  const u32 selector = packet[isRelease ? 2 : 3] >> 29;
  const u64 address = isRelease ? AddressOf(packet[3], packet[4]) : AddressOf(packet[2], packet[3]);
  u8* target = memory_.At(address, sizeof(clock));
  if (selector != kSelectClock || target == nullptr) return;
  clock += 100;
  std::memcpy(target, &clock, sizeof(clock));
}

}  // namespace roz
