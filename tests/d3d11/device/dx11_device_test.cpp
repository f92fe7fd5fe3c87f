#include <gtest/gtest.h>

#include <algorithm>

#include "d3d11/device/device_creation.h"
#include "d3d9/device/dx9_video_device.h"
#include "standin/decoder_block.h"
#include "standin/dx11_host.h"
#include "standin/dx11_player.h"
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

// Another GPU of the machine has its decoder elsewhere.
TEST_F(Dx11Device, UsesTheEnginesOfItsOwnAdapter) {
  constexpr u32 kOwnDecoder = 2, kOthersDecoder = 19;  // nodes of engines 3 and 35
  Dx11Host host(RozDxxCreateDevice, GpuVariant::k130c);
  DecoderBlock block(host.memory, GpuVariant::k130c);
  block.AttachTo(host.gpu);
  ASSERT_TRUE(host.CreateDevice());
  HostAdapterBlocks other(GpuVariant::k130c);
  other.SetInformation(2204, 35);
  Dx11CreateDeviceArgs arguments = host.arguments;
  arguments.adapterInformation = other.adapterInformation.data();
  Dx11DeviceFunctionsOut functions = {.size = sizeof(functions)};
  ASSERT_EQ(RozDxxCreateDevice(&arguments, &functions), 0);

  Dx11Player player(host);
  EXPECT_TRUE(player.Open() && player.Play(7));
  const auto count = [&](u32 node) {
    return std::ranges::count(host.submissions, node, &Dx11Host::Submission::node) +
           std::ranges::count(host.accesses, node, &Dx11Host::Access::node);
  };
  EXPECT_NE(count(kOwnDecoder), 0);
  EXPECT_EQ(count(kOthersDecoder), 0);
  player.Close();
  reinterpret_cast<HResult (*)(void*)>(functions.deviceFunctions[0])(functions.device);
  host.DestroyDevice();
}

}  // namespace
}  // namespace roz
