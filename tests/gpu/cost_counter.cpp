#include "tests/gpu/cost_counter.h"

#include <dlfcn.h>
#include <pthread.h>

#include <atomic>
#include <cstdlib>
#include <new>

#include "standin/host_cost.h"

namespace {

std::atomic<unsigned> allocations, locks;

void Count(std::atomic<unsigned>& number) {
  if (!roz::CostOfCall::IsUnderWay()) ++number;
}

}  // namespace

void* operator new(std::size_t bytes, const std::nothrow_t&) noexcept {
  Count(allocations);
  return std::malloc(bytes != 0 ? bytes : 1);
}

void* operator new(std::size_t bytes) {
  void* const memory = operator new(bytes, std::nothrow);
  if (memory == nullptr) throw std::bad_alloc();
  return memory;
}

void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }

extern "C" __attribute__((visibility("default"))) int pthread_mutex_lock(
    pthread_mutex_t* mutex) noexcept {
  using Lock = int (*)(pthread_mutex_t*);
  static const Lock lock = reinterpret_cast<Lock>(dlsym(RTLD_NEXT, "pthread_mutex_lock"));
  Count(locks);
  return lock(mutex);
}

namespace roz {

unsigned CountAllocations() { return allocations; }
unsigned CountLocks() { return locks; }

}  // namespace roz
