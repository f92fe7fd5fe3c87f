#include <gtest/gtest.h>

#include <algorithm>

#include "core/device/video_device.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "d3d9/device/host_boundary.h"
#include "d3d9/resource/d3d_format.h"
#include "standin/dx9_host.h"
#include "standin/dx9_player.h"
#include "standin/machine.h"

namespace roz {
namespace {

class Dx9Device : public testing::Test {
 protected:
  void SetUp() override { GetMachine().registry[kAdapterRegistryPath] = {}; }
};

TEST_F(Dx9Device, EveryVariantIsCreatedAndLeavesNothing) {
  for (u32 variant = 0; variant < kGpuVariantCount; ++variant) {
    Dx9Host host(mmdllInitUMDFuncs, GpuVariant(variant));
    EXPECT_TRUE(host.CreateDevice()) << variant;
    EXPECT_NE(host.deviceFunctions[69], nullptr);
    host.DestroyDevice();
    EXPECT_EQ(host.CountObjects(), 0u) << variant;
  }
}

// A device with resources of the application's and of its own.
void UseHost(Dx9Host& host) {
  if (!host.CreateDevice()) return;
  const u32 handle = host.CreateResource(MakeFourCc("NV12"), 64, 32, 0);
  VideoResource* ours = nullptr;
  host.device->CreateResource(&ours, 64, 32, ResourceFormat::XRGB8888,
                              {.heapType = kHeapPreferLocal});
  for (VideoResource* resource : {handle != 0 ? host.GetWrapper(handle) : nullptr, ours}) {
    if (resource != nullptr && resource->Lock(host.device, 0) == kResultOk) {
      resource->Unlock(host.device);
    }
  }
  if (ours != nullptr) host.device->DestroyResource(ours);
  host.DestroyResource(handle);
  host.DestroyDevice();
}

TEST_F(Dx9Device, EachRefusedCallLeavesNothing) {
  for (const GpuVariant variant : {GpuVariant::k110a, GpuVariant::k130c, GpuVariant::k143b}) {
    for (u32 call = 1;; ++call) {
      Dx9Host host(mmdllInitUMDFuncs, variant);
      host.failCall = call;
      UseHost(host);
      EXPECT_EQ(host.CountObjects(), 0u) << u32(variant) << " call " << call;
      if (host.callCount < call) break;
    }
  }
}

// Another GPU of the machine has its decoder elsewhere.
TEST_F(Dx9Device, UsesTheEnginesOfItsOwnAdapter) {
  constexpr u8 kOwnDecoder = 3, kOthersDecoder = 35;
  Dx9Host host(mmdllInitUMDFuncs, GpuVariant::k130c);
  ASSERT_TRUE(host.CreateDevice());
  HostAdapterBlocks other(GpuVariant::k130c);
  other.SetInformation(2204, kOthersDecoder);
  const AdapterInformationHolder holder = {{}, other.adapterInformation.data()};
  DeviceShell* const shell =
      host.library.createDeviceShell(nullptr, other.creationArguments.data(), &holder);
  ASSERT_NE(shell, nullptr);

  Dx9Player player(host);
  EXPECT_TRUE(player.Open() && player.Play(7));
  const auto count = [&](u32 engine) {
    return std::ranges::count(host.submissions, engine, &Dx9Host::Submission::engine);
  };
  EXPECT_NE(count(kOwnDecoder), 0);
  EXPECT_EQ(count(kOthersDecoder), 0);
  player.Close();
  host.library.destroyDeviceShell(shell);
  host.DestroyDevice();
}

}  // namespace
}  // namespace roz
