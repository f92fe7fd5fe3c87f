#include "gpu/surfaces/surface_layout.h"
#include "gpu/family/gpu.h"

#include <gtest/gtest.h>

#include "core/adapter/platform_info.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

// Without the addressing library, as with the driver's emergency setting.
TEST(SurfaceLayout, FixedRulesLeaveRoomForFrameAndFields) {
  FakeVideoDevice device(GpuVariant::k130c);
  SurfaceLayout layout(GetGpu(GpuVariant::k130c));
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

// A GPU with 4 pipes and 8 banks. The decoder gets the tile words.
TEST(SurfaceLayout, AddressingLibraryTilesPictures) {
  FakeVideoDevice device(GpuVariant::k130c);
  AdapterDescription& adapter = device.shell->platform->adapter;
  adapter.tileTable[0] = 0x00800110;
  adapter.tileTable[8] = 0x00000104;   // linear
  adapter.tileTable[10] = 0x00000110;  // macro tiles
  adapter.macroTileTable[0] = 0x98;
  adapter.macroTileTable[1] = 0x94;
  SurfaceLayout layout(GetGpu(GpuVariant::k130c));
  ASSERT_EQ(layout.CreateAddressing(&device), kResultOk);

  constexpr u32 kMacroTiles = 7;
  struct {
    SurfaceFormat format;
    u32 width, height, tileInfo, paddedHeight, size;
  } planes[] = {{SurfaceFormat::R8, 1920, 1088, 0x402282, 1152, 2'211'840},
                {SurfaceFormat::RG8, 960, 544, 0x402242, 576, 1'105'920}};
  for (const auto& plane : planes) {
    const SurfaceDescription tiled = {.width = plane.width,
                                      .height = plane.height,
                                      .format = ResourceFormat::NV12Tiled,
                                      .planeFormat = plane.format,
                                      .tileMode = kMacroTiles};
    LayoutInfo info;
    ASSERT_EQ(layout.ComputeLayout(&device, tiled, &info), kResultOk);
    EXPECT_EQ(info.tileMode, kMacroTiles);
    EXPECT_EQ(info.tileInfo, plane.tileInfo);
    EXPECT_EQ(info.pitch, plane.width);
    EXPECT_EQ(info.height, plane.paddedHeight);
    EXPECT_EQ(info.planeSize, plane.size);
  }
  layout.ReleaseAddressing();
}

TEST(SurfaceLayout, OnlyLaterFamiliesHaveASecondTileMode) {
  const SurfaceLayout older(GetGpu(GpuVariant::k130c)), later(GetGpu(GpuVariant::k143b));
  EXPECT_EQ(older.GetDefaultSwizzleMode(ResourceFormat::NV12Tiled), 0u);
  EXPECT_EQ(later.GetDefaultSwizzleMode(ResourceFormat::NV12Tiled), 10u);
  EXPECT_EQ(later.GetDefaultSwizzleMode(ResourceFormat::NV12), 0u);
}

}  // namespace
}  // namespace roz
