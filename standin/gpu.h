#pragma once

#include <functional>
#include <map>
#include <span>

#include "core/device/engine_kind.h"
#include "platform/types.h"
#include "standin/gpu_memory.h"

namespace roz {

// Runs command words at once and in order. The main engine knows the packets whose results the CPU
// or later packets look at; draws, dispatches and registers are skipped. What the other engines do
// is up to handlers.
class Gpu {
 public:
  using Handler = std::function<void(std::span<const u32> words)>;

  explicit Gpu(GpuMemory& memory) : memory_(memory) {}

  void Run(u32 engineKind, std::span<const u32> words);
  void SetHandler(u32 engineKind, Handler handler);

  u64 clock = 0x1'0000'0001;  // of timestamps; only rises

 private:
  void RunPacket(u32 opcode, std::span<const u32> packet);

  GpuMemory& memory_;
  std::map<u32, Handler> handlers_;
};

}  // namespace roz
