#include "gpu/surfaces/surface_base.h"

#include <gtest/gtest.h>

#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "gpu/commands/command_writer.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

TEST(SurfaceBase, AddressHoldsTheSwizzleWithoutCarry) {
  SurfaceBase surface;
  surface.baseAddress = 0x1'0000'0000;
  surface.offset = 0x300;
  surface.swizzleValue = 5;
  EXPECT_EQ(surface.GetGpuAddress(), 0x1'0000'0700u);
  surface.swizzleValue = 0x01000001;  // only what fits into the low word
  EXPECT_EQ(surface.GetGpuAddress(), 0x1'0000'0300u);
}

TEST(SurfaceBase, ScalesRectanglesFromThePictureToThePlane) {
  FakeVideoDevice device;
  VideoResource* resource = nullptr;
  ASSERT_EQ(device.CreateDefaultResource(&resource, 64, 32, ResourceFormat::NV12), kResultOk);
  const SurfaceBase& chroma = *GetFramePlane(resource, 1);

  const FloatRect rect = chroma.ScaleRectToSurface({8, 4, 64, 32});
  EXPECT_EQ(rect.left, 4);
  EXPECT_EQ(rect.top, 2);
  EXPECT_EQ(rect.right, 32);
  EXPECT_EQ(rect.bottom, 16);
  EXPECT_EQ(chroma.ScaleSizeToSurface({6, 10}).x, 3);

  const FloatRect inBytes = chroma.ScaleRectToPlane({8, 4, 32, 16}, SurfaceFormat::R8);
  EXPECT_EQ(inBytes.left, 16);
  EXPECT_EQ(inBytes.top, 4);
  const FloatRect inWords =
      chroma.ScaleRectToPlane({8, 4, 32, 16}, SurfaceFormat::RGBA8, SurfaceFormat::R8);
  EXPECT_EQ(inWords.right, 8);
  device.DestroyResource(resource);
}

TEST(SurfaceBase, KeepsRectanglesWhereThereIsNoPicture) {
  SurfaceBase surface;
  surface.width = surface.height = 16;
  EXPECT_EQ(surface.ScaleRectToSurface({1, 2, 3, 4}).bottom, 4);
  surface.width = 0;
  EXPECT_EQ(surface.ScaleRectToPlane({1, 2, 3, 4}, SurfaceFormat::R8).right, 3);
}

TEST(SurfaceBase, TellsWhichRectanglesCoverWholeElements) {
  struct Case {
    SurfaceFormat format;
    f32 left, right;
    bool isAligned;
  };
  const Case cases[] = {
      {SurfaceFormat::R8, 8, 20, true},      {SurfaceFormat::R8, 6, 18, false},
      {SurfaceFormat::R8, 8, 18, false},     {SurfaceFormat::RG8, 6, 18, true},
      {SurfaceFormat::R16, 7, 19, false},    {SurfaceFormat::R16, 6.5f, 18.5f, false},
      {SurfaceFormat::RGBA8, 1.5f, 2, true}, {SurfaceFormat::TiledLuma, 1, 2, true},
      {SurfaceFormat::R32I, 0, 16, false},
  };
  SurfaceBase surface;
  for (const Case& test : cases) {
    SCOPED_TRACE(&test - cases);
    surface.format = test.format;
    surface.tileModeIndex = surface.swizzleMode = 0;
    EXPECT_EQ(surface.IsRectAlignedForFormat({test.left, 0, test.right, 8}), test.isAligned);
    surface.swizzleMode = 32;
    const bool alwaysIs =
        test.format == SurfaceFormat::RGBA8 || test.format == SurfaceFormat::TiledLuma;
    EXPECT_EQ(surface.IsRectAlignedForFormat({test.left, 0, test.right, 8}), alwaysIs);
  }
}

}  // namespace
}  // namespace roz
