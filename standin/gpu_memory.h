#pragma once

#include <map>
#include <mutex>

#include "platform/types.h"

namespace roz {

// The memory that the GPU sees. Every allocation has a fixed GPU address from the start and host
// memory from its first use, so that huge buffers cost nothing until somebody looks inside.
class GpuMemory {
 public:
  GpuMemory() = default;
  ~GpuMemory();
  GpuMemory(const GpuMemory&) = delete;

  u64 Allocate(u64 bytes);  // GPU address, never 0
  void Free(u64 gpuAddress);

  // Host memory of a range that lies inside one allocation, else null.
  u8* At(u64 gpuAddress, u64 bytes = 1);

  u32 GetAllocationCount() const;

 private:
  struct Allocation {
    u64 bytes = 0;
    u8* host = nullptr;
  };

  mutable std::mutex mutex_;
  std::map<u64, Allocation> allocations_;  // by GPU address
  u64 next_ = 0x1'0000'0000;               // above 4 GB: a lost high word shows
};

}  // namespace roz
