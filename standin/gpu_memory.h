#pragma once

#include <map>
#include <mutex>

#include "platform/types.h"

namespace roz {

// The memory that the GPU sees. Every allocation has a fixed GPU address from the start and host
// memory from its first use, so that huge buffers cost nothing until somebody looks inside.
//
// A host may move what it owns before the GPU runs. The address from the start then is only what
// the library was told; the GPU finds the allocation at the places to which it was moved.
class GpuMemory {
 public:
  GpuMemory() = default;
  ~GpuMemory();
  GpuMemory(const GpuMemory&) = delete;

  u64 Allocate(u64 bytes, u32 owner = 0);  // GPU address, never 0; without an owner it never moves
  void Free(u64 gpuAddress);

  // Host memory of a range that lies inside one allocation, else null.
  u8* At(u64 gpuAddress, u64 bytes = 1);

  u32 GetAllocationCount() const;

  // --- For hosts that move memory

  void StartSubmission();                 // whatever is named in it moves once
  u64 Move(u32 owner, u64 gpuAddress);    // to where the GPU finds it; 0: it isn't the owner's
  void Keep(u32 owner);                   // stays at the addresses that were told
  u8* AtPlace(u64 place, u64 bytes = 1);  // as the GPU sees it; else null
  u64 GetRoom(u64 place);                 // bytes from there to the end of the allocation
  u64 GetStart(u64 place);  // the address that its allocation had from the start; or 0

 private:
  struct Allocation {
    u64 bytes = 0;
    u32 owner = 0;
    u8* host = nullptr;
    u32 place = 0, movedIn = 0, keptIn = 0;  // the latter are submissions
    u64 places = 0;                          // a bit for each where it has been
  };

  // The caller holds the mutex.
  std::map<u64, Allocation>::iterator Find(u64 gpuAddress, u64 bytes);  // or the end
  bool IsAt(const Allocation&, u64 place) const;

  mutable std::mutex mutex_;
  std::map<u64, Allocation> allocations_;  // by GPU address
  u64 next_ = 0;
  u32 submission_ = 0;
  u32 lastPlace_ = 0;
};

}  // namespace roz
