#include <gtest/gtest.h>

#include <cstdlib>
#include <new>

#include "core/device/video_device.h"
#include "d3d9/device/host_boundary.h"
#include "d3d9/resource/d3d_format.h"
#include "platform/os_machine.h"
#include "standin/dx9_host.h"

namespace {

// Of the allocations whose callers can do without; the one with this number fails.
unsigned failedAllocation = 0, allocationCount = 0;

}  // namespace

void* operator new(std::size_t bytes, const std::nothrow_t&) noexcept {
  return ++allocationCount == failedAllocation ? nullptr : std::malloc(bytes != 0 ? bytes : 1);
}
void* operator new[](std::size_t bytes, const std::nothrow_t& tag) noexcept {
  return operator new(bytes, tag);
}
void* operator new(std::size_t bytes) {
  if (void* const memory = std::malloc(bytes != 0 ? bytes : 1)) return memory;
  throw std::bad_alloc();
}
void* operator new[](std::size_t bytes) { return operator new(bytes); }
void operator delete(void* memory) noexcept { std::free(memory); }
void operator delete(void* memory, std::size_t) noexcept { std::free(memory); }
void operator delete[](void* memory) noexcept { std::free(memory); }
void operator delete[](void* memory, std::size_t) noexcept { std::free(memory); }

namespace roz {
namespace {

TEST(Dx9DeviceWithoutMemory, LeavesNothing) {
  GetMachine().registry[kAdapterRegistryPath] = {};
  for (const GpuVariant variant : {GpuVariant::k110a, GpuVariant::k130c, GpuVariant::k143b}) {
    for (u32 allocation = 1;; ++allocation) {
      Dx9Host host(mmdllInitUMDFuncs, variant);
      allocationCount = 0;
      failedAllocation = allocation;
      if (host.CreateDevice()) {
        host.DestroyResource(host.CreateResource(MakeFourCc("NV12"), 64, 32, 0));
        host.DestroyDevice();
      }
      failedAllocation = 0;
      ASSERT_EQ(host.CountObjects(), 0u) << u32(variant) << " allocation " << allocation;
      if (allocationCount < allocation) break;
    }
  }
}

}  // namespace
}  // namespace roz
