#include "standin/gpu_memory.h"
#include "platform/rounding.h"

#include <sys/mman.h>

namespace roz {

namespace {

constexpr u64 kPage = 4096;

u64 RoundToPages(u64 bytes) { return RoundUp(bytes, kPage); }

// A page without access follows, so that whoever runs past the end is stopped at once.
u8* MapHostMemory(u64 bytes) {
  const size_t size = size_t(RoundToPages(bytes));
  void* memory =
      mmap(nullptr, size + kPage, PROT_NONE, MAP_PRIVATE | MAP_ANONYMOUS | MAP_NORESERVE, -1, 0);
  if (memory == MAP_FAILED) return nullptr;
  mprotect(memory, size, PROT_READ | PROT_WRITE);
  return static_cast<u8*>(memory);
}

void UnmapHostMemory(u8* host, u64 bytes) {
  if (host != nullptr) munmap(host, size_t(RoundToPages(bytes) + kPage));
}

}  // namespace

GpuMemory::~GpuMemory() {
  for (auto& [address, allocation] : allocations_) {
    UnmapHostMemory(allocation.host, allocation.bytes);
  }
}

u64 GpuMemory::Allocate(u64 bytes) {
  const std::lock_guard lock(mutex_);
  const u64 address = next_;
  allocations_[address] = {bytes, nullptr};
  next_ += RoundToPages(bytes) + kPage;
  return address;
}

void GpuMemory::Free(u64 gpuAddress) {
  const std::lock_guard lock(mutex_);
  const auto found = allocations_.find(gpuAddress);
  if (found == allocations_.end()) return;
  UnmapHostMemory(found->second.host, found->second.bytes);
  allocations_.erase(found);
}

u8* GpuMemory::At(u64 gpuAddress, u64 bytes) {
  const std::lock_guard lock(mutex_);
  auto found = allocations_.upper_bound(gpuAddress);
  if (found == allocations_.begin()) return nullptr;
  --found;

  Allocation& allocation = found->second;
  const u64 offset = gpuAddress - found->first;
  if (offset > allocation.bytes || bytes > allocation.bytes - offset) return nullptr;
  if (allocation.host == nullptr) allocation.host = MapHostMemory(allocation.bytes);
  return allocation.host != nullptr ? allocation.host + offset : nullptr;
}

u32 GpuMemory::GetAllocationCount() const {
  const std::lock_guard lock(mutex_);
  return u32(allocations_.size());
}

}  // namespace roz
