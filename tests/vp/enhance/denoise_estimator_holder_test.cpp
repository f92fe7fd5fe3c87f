#include "vp/enhance/denoise_estimator_holder.h"

#include <gtest/gtest.h>

#include "standin/fake_device.h"
#include "vp/enhance/denoise_strength_estimator.h"

namespace roz {
namespace {

TEST(DenoiseEstimatorHolder, MakesOneObjectUntilItIsReleased) {
  FakeVideoDevice device;
  DenoiseEstimatorHolder holder;
  DenoiseStrengthEstimator* const first = holder.Get(&device);
  ASSERT_NE(first, nullptr);
  EXPECT_EQ(holder.Get(&device), first);
  holder.Release(nullptr);
  EXPECT_EQ(holder.Get(&device), first);
  holder.Release(&device);
  EXPECT_NE(holder.Get(&device), nullptr);
  holder.Release(&device);

  FakeVideoDevice withoutShaders(GpuVariant::k143a);
  EXPECT_EQ(holder.Get(&withoutShaders), nullptr);
}

}  // namespace
}  // namespace roz
