#include "tests/counted_memory.h"

#include <cstdlib>
#include <new>

#include "standin/host_cost.h"

namespace roz {

unsigned allocationCount = 0, failedAllocation = 0, optionalAllocationCount = 0;

}  // namespace roz

void* operator new(std::size_t bytes, const std::nothrow_t&) noexcept {
  if (!roz::CostOfCall::IsUnderWay()) ++roz::allocationCount;
  if (++roz::optionalAllocationCount == roz::failedAllocation) return nullptr;
  return std::malloc(bytes != 0 ? bytes : 1);
}
void* operator new[](std::size_t bytes, const std::nothrow_t& tag) noexcept {
  return operator new(bytes, tag);
}
void* operator new(std::size_t bytes) {
  if (!roz::CostOfCall::IsUnderWay()) ++roz::allocationCount;
  if (void* const memory = std::malloc(bytes != 0 ? bytes : 1)) return memory;
  throw std::bad_alloc();
}
void* operator new[](std::size_t bytes) { return operator new(bytes); }
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
void operator delete[](void* memory) noexcept { std::free(memory); }
void operator delete[](void* memory, std::size_t) noexcept { std::free(memory); }
