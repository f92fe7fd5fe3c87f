#include "standin/kernel_driver.h"

#include <gtest/gtest.h>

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

TEST(KernelDriver, KeepsPublishedFeatures) {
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
  driver.Call(0x06003803, 0, nullptr, sizeof(read), &read);
  EXPECT_STREQ(read.value.name, "Denoise");
  EXPECT_EQ(read.value.enabled, 2u);
  EXPECT_EQ(read.value.value, 64);
}

}  // namespace
}  // namespace roz
