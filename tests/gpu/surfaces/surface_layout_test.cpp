#include "gpu/surfaces/surface_layout.h"

#include <gtest/gtest.h>

#include "standin/fake_device.h"

namespace roz {
namespace {

// Without the addressing library, as with the driver's emergency setting.
TEST(SurfaceLayout, FixedRulesLeaveRoomForFrameAndFields) {
  FakeVideoDevice device(GpuVariant::k130c);
  SurfaceLayout layout(GpuVariant::k130c);
  const SurfaceDescription tiled = {
      .width = 1920, .height = 1080, .format = ResourceFormat::NV12Tiled};
  LayoutInfo info;
  ASSERT_EQ(layout.ComputeLayout(&device, tiled, &info), kResultOk);
  EXPECT_EQ(info.pitch, 2048u);
  EXPECT_EQ(info.height, 1280u);
  EXPECT_EQ(info.planeSize, 2'621'440u);
  EXPECT_EQ(info.secondPitch, 1024u);
  EXPECT_EQ(info.secondHeight, 768u);
  EXPECT_EQ(info.secondSize, 1'572'864u);
  EXPECT_EQ(info.totalSize, 5'243'648u);
  EXPECT_LE(info.secondEnd, info.totalSize);
}

TEST(SurfaceLayout, OnlyLaterFamiliesHaveASecondTileMode) {
  const SurfaceLayout older(GpuVariant::k130c), later(GpuVariant::k143b);
  EXPECT_EQ(older.GetDefaultTileModeB(ResourceFormat::NV12Tiled), 0u);
  EXPECT_EQ(later.GetDefaultTileModeB(ResourceFormat::NV12Tiled), 10u);
  EXPECT_EQ(later.GetDefaultTileModeB(ResourceFormat::NV12), 0u);
}

}  // namespace
}  // namespace roz
