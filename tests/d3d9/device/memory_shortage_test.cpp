#include <gtest/gtest.h>

#include "core/device/video_device.h"
#include "d3d9/device/host_boundary.h"
#include "d3d9/resource/d3d_format.h"
#include "standin/dx9_host.h"
#include "standin/machine.h"
#include "tests/d3d9/counted_memory.h"

namespace roz {
namespace {

TEST(Dx9DeviceWithoutMemory, LeavesNothing) {
  GetMachine().registry[kAdapterRegistryPath] = {};
  for (const GpuVariant variant : {GpuVariant::k110a, GpuVariant::k130c, GpuVariant::k143b}) {
    for (u32 allocation = 1;; ++allocation) {
      Dx9Host host(mmdllInitUMDFuncs, variant);
      optionalAllocationCount = 0;
      failedAllocation = allocation;
      if (host.CreateDevice()) {
        host.DestroyResource(host.CreateResource(MakeFourCc("NV12"), 64, 32, 0));
        host.DestroyDevice();
      }
      failedAllocation = 0;
      ASSERT_EQ(host.CountObjects(), 0u) << u32(variant) << " allocation " << allocation;
      if (optionalAllocationCount < allocation) break;
    }
  }
}

}  // namespace
}  // namespace roz
