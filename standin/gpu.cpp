/*
 * Reads command words as a GPU would and carries out on the CPU those packets that touch memory.
 * An engine with a handler gives it all its words; without one, only the main engine's are run,
 * packet by packet. Reads, writes and copies look up each address in the memory and count a bad
 * one instead of failing, which lets the run of moved words tell whether an address lacked its
 * patch. Registers are only noted as set, so that a dispatch without its state is found.
 */
#include "standin/gpu.h"
#include "platform/rounding.h"
#include "standin/complaints.h"

#include <algorithm>
#include <cstring>
#include <utility>
#include <vector>

namespace roz {
namespace {

enum Opcode : u32 {
  kDispatch = 0x15,
  kConditionalExecute = 0x22,
  kWriteData = 0x37,
  kCopyData = 0x40,
  kTransfer = 0x41,
  kConditionalWrite = 0x45,
  kEndOfPipe = 0x47,
  kReleaseMemory = 0x49,
  kTransferNew = 0x50,
  kSetProgramRegisters = 0x76,
  kSetProgramRegister = 0x9B,
};

struct KnownPacket {
  u32 opcode, leastWords;
};

// The sizes include the header and reach the last fixed word that is read below: a conditional
// write uses packet[8] and so needs 9.
constexpr KnownPacket kKnownPackets[] = {
    {kConditionalExecute, 4}, {kWriteData, 5},           {kCopyData, 6},          {kTransfer, 6},
    {kConditionalWrite, 9},   {kEndOfPipe, 6},           {kReleaseMemory, 7},     {kTransferNew, 7},
    {kDispatch, 5},           {kSetProgramRegisters, 3}, {kSetProgramRegister, 3}};

// Start of a dispatch in its three dimensions, and masks of the units that may run it.
constexpr u32 kStateOfDispatches[] = {0x204, 0x205, 0x206, 0x216, 0x217};

// Only 16 bits of the high word belong to the address, as packets keep other fields above them:
// 0x1000 and 0xE0000001 give 0x100001000.
u64 Address(u32 low, u32 high) { return u64(high & 0xFFFF) << 32 | low; }

bool Compare(u32 function, u32 value, u32 reference) {
  switch (function) {
    case 1:
      return value < reference;
    case 2:
      return value <= reference;
    case 3:
      return value == reference;
    case 4:
      return value != reference;
    case 5:
      return value >= reference;
    case 6:
      return value > reference;
    // The caller passes three bits, so 0 and 7 come here and hold for any value.
    default:
      return true;
  }
}

}  // namespace

void FakeGpu::CheckPatch(std::span<const u32> words, u64 word, u32 value) {
  // The low two bits don't count, and the word may have more bits than the value: 0x1003 becomes
  // 0x1000, which 0x1001 contains and 0x2000 does not.
  value &= ~3u;
  if (word >= words.size() || (words[word] & value) != value) {
    Complain("a patch entry names a word that holds no address");
  }
}

void FakeGpu::SetHandler(u32 engineKind, Handler handler) {
  handlers_[engineKind] = std::move(handler);
}

void FakeGpu::Run(u32 engineKind, std::span<const u32> words, u32 wordsBefore) {
  encoderBounds_.Check(engineKind, words);
  const auto handler = handlers_.find(engineKind);
  if (handler != handlers_.end()) return handler->second(words);
  if (engineKind != kEngineMain) return;

  const std::lock_guard lock(runningMutex_);
  // Nothing is carried over from an earlier run: each must set the registers for its own
  // dispatches.
  programRegisters_.reset();
  bounds_.Begin(words, wordsBefore);
  while (!words.empty()) {
    const u32 header = words[0];
    const bool isPacket = header >> 30 == 3;
    // The count field is two less than the whole packet: 0xC0031500 has 3 there, so it is 5 words
    // long, with opcode 0x15. Anything but a packet is passed over word by word.
    u32 size = isPacket ? ((header >> 16) & 0x3FFF) + 2 : 1;
    if (size > words.size()) return;
    if (isPacket) {
      const u32 opcode = (header >> 8) & 0xFF;
      ++packetCounts[opcode];
      const bool isReady = std::ranges::all_of(kStateOfDispatches,
                                               [this](u32 reg) { return programRegisters_[reg]; });
      if (opcode == kDispatch && !isReady) {
        Complain("a dispatch comes without the state of compute work");
        return;
      }
      bounds_.Check(opcode, words.first(size));
      // A conditional packet can add words to skip, perhaps beyond the end, hence the limit below.
      size += RunPacket(opcode, words.first(size));
    }
    words = words.subspan(std::min<size_t>(size, words.size()));
  }
  bounds_.End();
}

void FakeGpu::Run(u32 engineKind, const MovedWords& moved) {
  // The count grows over all runs, so only a change during this one tells of a missing patch.
  const u32 before = badAddressCount;
  memory_.SetRunning(&moved.memory);
  Run(engineKind, std::span(moved.words), moved.wordsBefore);
  memory_.SetRunning(nullptr);
  if (badAddressCount != before) Complain("commands use an address without a patch entry");
}

// Returns how many words after the packet to skip. Unknown and too short packets do nothing.
u32 FakeGpu::RunPacket(u32 opcode, std::span<const u32> packet) {
  const auto known = std::ranges::find(kKnownPackets, opcode, &KnownPacket::opcode);
  if (known == std::end(kKnownPackets) || packet.size() < known->leastWords) return 0;

  switch (opcode) {
    case kConditionalExecute:
      // A zero in memory skips as many words as the last one says. An address that can't be read
      // counts as zero.
      return Read(Address(packet[1], packet[2])) != 0 ? 0 : packet.back() & 0x3FFF;
    case kSetProgramRegisters:
    case kSetProgramRegister:
      NoteRegisters(packet);
      break;
    case kWriteData:
      RunWriteData(packet);
      break;
    case kCopyData:
      RunCopyData(packet);
      break;
    case kTransfer:
      // The first word is the low half of the source or the value to fill with; the control bits
      // share the second with the high half.
      RunTransfer(packet[2], packet[1], Address(packet[1], packet[2]),
                  Address(packet[3], packet[4]), packet[5]);
      break;
    case kTransferNew:
      RunTransfer(packet[1], packet[2], Address(packet[2], packet[3]),
                  Address(packet[4], packet[5]), packet[6]);
      break;
    case kConditionalWrite:
      RunConditionalWrite(packet);
      break;
    case kEndOfPipe:
      RunTimestamp(packet[3] >> 29, Address(packet[2], packet[3]));
      break;
    case kReleaseMemory:
      RunTimestamp(packet[2] >> 29, Address(packet[3], packet[4]));
      break;
  }
  return 0;
}

void FakeGpu::NoteRegisters(std::span<const u32> packet) {
  const size_t first = packet[1] & 0xFFFF;
  // Two words come before the values: 5 words from 0x204 mark 0x204 to 0x206. The least size of 3
  // keeps the subtraction from wrapping.
  for (size_t i = 0; i < packet.size() - 2 && first + i < programRegisters_.size(); ++i) {
    programRegisters_.set(first + i);
  }
}

void FakeGpu::Write(u64 address, const void* data, u32 bytes) {
  u8* const target = memory_.AtPlace(address, bytes);
  if (target != nullptr) {
    std::memcpy(target, data, bytes);
  } else {
    ++badAddressCount;
  }
}

u32 FakeGpu::Read(u64 address) {
  u32 value = 0;
  const u8* const source = memory_.AtPlace(address, sizeof(value));
  if (source != nullptr) {
    std::memcpy(&value, source, sizeof(value));
  } else {
    ++badAddressCount;
  }
  return value;
}

void FakeGpu::Copy(u64 to, u64 from, u32 bytes) {
  u8* const target = memory_.AtPlace(to, bytes);
  const u8* const source = memory_.AtPlace(from, bytes);
  if (target != nullptr && source != nullptr) {
    // Source and target may overlap.
    std::memmove(target, source, bytes);
  } else {
    ++badAddressCount;
  }
}

void FakeGpu::RunTimestamp(u32 selector, u64 address) {
  constexpr u32 kClock = 3;
  if (selector != kClock) return;
  // Each timestamp moves the clock, so two in a row differ.
  clock += 100;
  Write(address, &clock, sizeof(clock));
}

void FakeGpu::RunWriteData(std::span<const u32> packet) {
  const u32 destination = packet[1] >> 8 & 0xF;
  const bool isOneAddress = (packet[1] >> 16 & 1) != 0;
  if (destination == 0) return;  // registers
  const std::span<const u32> data = packet.subspan(4);
  const u64 address = Address(packet[2], packet[3]);
  if (isOneAddress) {
    // All words go to the same place, so only the last remains: 1, 2, 3 leave 3.
    Write(address, &data.back(), sizeof(u32));
  } else {
    Write(address, data.data(), u32(data.size_bytes()));
  }
}

void FakeGpu::RunCopyData(std::span<const u32> packet) {
  constexpr u32 kRegister = 0, kMemory = 1, kCounterRegister = 4, kImmediate = 5;
  const u32 source = packet[1] & 0xF, destination = packet[1] >> 8 & 0xF;
  const u32 bytes = (packet[1] >> 16 & 1) != 0 ? 8 : 4;
  if (destination == kRegister || destination == kCounterRegister) return;
  const u64 to = Address(packet[4], packet[5]);
  if (source == kMemory) return Copy(to, Address(packet[2], packet[3]), bytes);
  // Sources other than memory and immediate values give zeros.
  const u32 value[2] = {source == kImmediate ? packet[2] : 0, source == kImmediate ? packet[3] : 0};
  Write(to, value, bytes);
}

// Polls of registers are left out.
void FakeGpu::RunConditionalWrite(std::span<const u32> packet) {
  constexpr u32 kBothInMemory = 0x110;
  if ((packet[1] & kBothInMemory) != kBothInMemory) return;
  // The mask comes before the comparison: 0x12 with mask 0xF equals a reference of 2. It is tried
  // once, without waiting.
  const u32 value = Read(Address(packet[2], packet[3])) & packet[5];
  if (!Compare(packet[1] & 7, value, packet[4])) return;
  Write(Address(packet[6], packet[7]), &packet[8], sizeof(u32));
}

void FakeGpu::RunTransfer(u32 control, u32 data, u64 from, u64 to, u32 command) {
  constexpr u32 kRegisterSpaces = 3u << 26;
  constexpr u32 kFromData = 2;
  const u32 bytes = command & 0x1F'FFFF;
  if ((command & kRegisterSpaces) != 0) return;
  if ((control >> 29 & 3) == kFromData) {
    // The fill is rounded up to whole words, but only the bytes asked for are written: 10 bytes
    // take 3 words.
    const std::vector<u32> fill(DivideUp(bytes, 4), data);
    Write(to, fill.data(), bytes);
  } else {
    Copy(to, from, bytes);
  }
}

}  // namespace roz
