#include "standin/kernel_driver.h"

#include <gtest/gtest.h>

#include <map>
#include <set>

#include "core/adapter/device_worker.h"
#include "d3d11/device/device_creation.h"
#include "d3d9/device/host_boundary.h"
#include "standin/dx11_host.h"
#include "standin/dx9_host.h"
#include "standin/machine.h"

namespace roz {
namespace {

TEST(KernelDriver, UnknownRequestsSucceedAndLeaveTheOutput) {
  KernelDriver driver;
  const u32 in[3] = {8, 16, 0x1234};
  u32 out[2] = {5, 6};
  EXPECT_EQ(driver.Call(0x03000000, sizeof(in), in, sizeof(out), out), 0u);
  EXPECT_EQ(out[1], 6u);
  EXPECT_EQ(driver.CountRequests(0x1234), 1u);  // by the code of the query inside

  driver.SetAnswer(0x1234, {7});
  EXPECT_EQ(driver.Call(0x03000000, sizeof(in), in, sizeof(out), out), 0u);
  EXPECT_EQ(out[0], 7u);
  driver.Refuse(0x1234, 3);
  EXPECT_EQ(driver.Call(0x03000000, sizeof(in), in, sizeof(out), out), 3u);
}

TEST(KernelDriver, KeepsWhatWasChosenOfPublishedFeatures) {
  struct {
    u32 header[17] = {};
    FeatureDescriptor descriptor = {.name = "Denoise", .defaultOn = 1, .value = 64};
  } published;
  struct {
    u32 header[17] = {};
    FeatureValueRecord value;
  } read;
  KernelDriver driver;
  driver.Call(0x06003503, sizeof(published), &published, 0, nullptr);
  driver.featureValues.at(0).enabled = 2;
  driver.Call(0x06003503, sizeof(published), &published, 0, nullptr);
  driver.Call(0x06003803, 0, nullptr, sizeof(read), &read);
  EXPECT_STREQ(read.value.name, "Denoise");
  EXPECT_EQ(read.value.enabled, 2u);
  EXPECT_EQ(read.value.value, 64);
}

// Direct3D 11 hands over input and output in one piece, and its host has to know where they part.
TEST(KernelDriver, GetsTheSameInputsFromBothHosts) {
  const auto getSizes = [](auto& host) {
    const u32 settings[32] = {sizeof(settings)};
    NotifyHostEvent(host.device, kHostEventSettings, settings);
    std::map<u32, std::set<size_t>> sizes;
    for (const auto& request : host.driver.requests) {
      sizes[request.code].insert(request.input.size());
    }
    host.DestroyDevice();
    return sizes;
  };
  GetMachine().registry[kAdapterRegistryPath] = {};
  Dx9Host host9(mmdllInitUMDFuncs, GpuVariant::k141a);
  ASSERT_TRUE(host9.CreateDevice());
  const auto sizes9 = getSizes(host9);
  Dx11Host host11(RozDxxCreateDevice, GpuVariant::k141a);
  ASSERT_TRUE(host11.CreateDevice());
  const auto sizes11 = getSizes(host11);

  u32 common = 0;
  for (const auto& [code, sizes] : sizes11) {
    const auto found = sizes9.find(code);
    if (found == sizes9.end()) continue;
    ++common;
    EXPECT_EQ(sizes, found->second) << std::hex << code;
  }
  EXPECT_GT(common, 10u);
}

}  // namespace
}  // namespace roz
