#pragma once

#include <bitset>
#include <functional>
#include <map>
#include <span>
#include <vector>

#include "core/device/engine_kind.h"
#include "platform/types.h"
#include "standin/address_patches.h"
#include "standin/encoder_bounds.h"
#include "standin/gpu_memory.h"
#include "standin/memory_bounds.h"

namespace roz {

// Runs command words at once and in order. The main engine knows the packets whose results somebody
// looks at later: timestamps, writes, copies and conditions on memory. Draws and dispatches are
// only compared with the memory that they are given, waits are satisfied, registers read as 0. What
// another engine does, a test may say with a handler.
class FakeGpu {
 public:
  using Handler = std::function<void(std::span<const u32> words)>;

  explicit FakeGpu(GpuMemory& memory, GpuVariant variant = GpuVariant::k130c)
      : memory_(memory), bounds_(memory, variant), encoderBounds_(memory) {}

  // `wordsBefore` of the same command buffer ran earlier.
  void Run(u32 engineKind, std::span<const u32> words, u32 wordsBefore = 0);
  void Run(u32 engineKind, const MovedWords&);  // for hosts that move memory
  void SetHandler(u32 engineKind, Handler handler);

  u64 clock = 0x1'0000'0001;        // of timestamps; only rises
  std::map<u32, u32> packetCounts;  // by opcode, skipped ones too
  u32 badAddressCount = 0;          // accesses outside every allocation

  // Complains of a patch entry whose word is not among these, or holds another value: a host that
  // moves memory would destroy other commands. Some packets have other fields beside an address.
  static void CheckPatch(std::span<const u32> words, u64 word, u32 value);

 private:
  // Words of the packets that follow and must be skipped.
  u32 RunPacket(u32 opcode, std::span<const u32> packet);
  void NoteRegisters(std::span<const u32> packet);
  void Write(u64 address, const void* data, u32 bytes);
  void Copy(u64 to, u64 from, u32 bytes);
  u32 Read(u64 address);

  void RunTimestamp(u32 selector, u64 address);
  void RunWriteData(std::span<const u32> packet);
  void RunCopyData(std::span<const u32> packet);
  void RunConditionalWrite(std::span<const u32> packet);
  void RunTransfer(u32 control, u32 data, u64 from, u64 to, u32 command);

  GpuMemory& memory_;
  MemoryBounds bounds_;
  EncoderBounds encoderBounds_;
  std::mutex runningMutex_;
  std::map<u32, Handler> handlers_;
  std::bitset<0x400> programRegisters_;  // those that the commands have set so far
};

}  // namespace roz
