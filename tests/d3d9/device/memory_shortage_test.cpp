#include <gtest/gtest.h>

#include "core/device/video_device.h"
#include "d3d9/device/host_boundary.h"
#include "standin/dx9_host.h"
#include "standin/dx9_player.h"
#include "standin/machine.h"
#include "tests/counted_memory.h"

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
        Dx9Player player(host);
        if (player.Open()) player.Play(7);
        player.Close();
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
