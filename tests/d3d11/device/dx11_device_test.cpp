#include <gtest/gtest.h>

#include "d3d11/device/device_creation.h"
#include "d3d9/device/dx9_video_device.h"
#include "standin/dx11_host.h"
#include "standin/machine.h"

namespace roz {
namespace {

class Dx11Device : public testing::Test {
 protected:
  void SetUp() override { GetMachine().registry[kAdapterRegistryPath] = {}; }
};

TEST_F(Dx11Device, EveryVariantIsCreatedAndLeavesNothing) {
  for (u32 variant = 0; variant < kGpuVariantCount; ++variant) {
    Dx11Host host(RozDxxCreateDevice, GpuVariant(variant));
    EXPECT_TRUE(host.CreateDevice()) << variant;
    host.DestroyDevice();
    EXPECT_EQ(host.CountObjects(), 0u) << variant;
  }
}

TEST_F(Dx11Device, HasNoDirect3D9Functions) {
  Dx11Host host(RozDxxCreateDevice, GpuVariant::k130c);
  ASSERT_TRUE(host.CreateDevice());
  void* table[128] = {};
  FillDx9DeviceFunctions(host.device, table);
  for (const void* function : table) EXPECT_EQ(function, nullptr);
  host.DestroyDevice();
}

TEST_F(Dx11Device, EachRefusedCallLeavesNothing) {
  for (u32 call = 1;; ++call) {
    Dx11Host host(RozDxxCreateDevice, GpuVariant::k130c);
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
