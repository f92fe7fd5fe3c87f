#include <gtest/gtest.h>

#include "d3d9/device/host_boundary.h"
#include "platform/os_machine.h"
#include "standin/dx9_host.h"

namespace roz {
namespace {

class Dx9Device : public testing::Test {
 protected:
  void SetUp() override { GetMachine().registry[kAdapterRegistryPath] = {}; }
};

TEST_F(Dx9Device, EveryVariantIsCreatedAndLeavesNothing) {
  for (u32 variant = 0; variant <= u32(GpuVariant::k146); ++variant) {
    Dx9Host host(mmdllInitUMDFuncs, GpuVariant(variant));
    EXPECT_TRUE(host.CreateDevice()) << variant;
    EXPECT_NE(host.deviceFunctions[69], nullptr);
    host.DestroyDevice();
    EXPECT_EQ(host.CountObjects(), 0u) << variant;
  }
}

TEST_F(Dx9Device, EachRefusedCallLeavesNothing) {
  for (u32 call = 1;; ++call) {
    Dx9Host host(mmdllInitUMDFuncs, GpuVariant::k130c);
    host.failCall = call;
    host.CreateDevice();
    const bool wasLast = host.callCount < call;
    host.DestroyDevice();
    EXPECT_EQ(host.CountObjects(), 0u) << "call " << call;
    if (wasLast) break;
  }
}

}  // namespace
}  // namespace roz
