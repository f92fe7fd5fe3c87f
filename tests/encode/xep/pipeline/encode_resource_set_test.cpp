#include "encode/xep/pipeline/encode_resource_set.h"

#include "gpu/surfaces/surface_base.h"
#include "tests/encode/xep/pipeline/xep_stages.h"

namespace roz {
namespace {

constexpr u32 kTableConfig = 0x0C, kTableParams = 0x0D;

struct EncodeResourceSetTest : XepStagesTest {
  EncodeResourceSetTest() { set.SetNext(&last); }
  ~EncodeResourceSetTest() override { set.Release(&device); }

  EncodeResourceSet set{64, 32, {.optionF = 4, .optionG = 1, .highBitDepth = 0, .optionH = 1}};
};

TEST_F(EncodeResourceSetTest, TheEncoderGetsACopy) {
  device.GetPixels(picture)[5] = 77;
  for (const bool isFirst : {true, false}) {
    XepH264PictureRequest* const request = NewPicture();
    ASSERT_EQ(set.Process(&device, request), kResultOk);
    VideoResource* const copy = request->control.inputPicture->resource;
    EXPECT_NE(copy, picture);
    EXPECT_EQ(device.GetPixels(copy)[5], 77);

    const auto packages = GetPackages(*request);
    ASSERT_EQ(packages.size(), isFirst ? 2u : 0u);  // how to treat copies is told once
    if (isFirst) {
      EXPECT_EQ(packages[0].id, kTableConfig);
      EXPECT_EQ(packages[1].id, kTableParams);
    }
    request->Recycle(&device);
    EXPECT_EQ(device.liveResources, 5u);  // the copy is used again
  }
}

// The encoder reads whole blocks.
TEST_F(EncodeResourceSetTest, EdgesGoOnBesideThePicture) {
  constexpr u32 kWidth = 60, kHeight = 22;
  device.DestroyResource(picture);
  device.CreateDefaultResource(&picture, kWidth, kHeight, ResourceFormat::NV12);
  const auto getSample = [&](VideoResource* from, u32 plane, u32 x, u32 y) -> u8& {
    const SurfaceBase& surface = *GetFramePlane(from, plane);
    return device.GetPixels(from, plane)[(y * surface.pitch + x) * surface.bytesPerElement];
  };
  // Blocks of 2 x 2 pixels, as the chroma has them.
  const auto getColor = [](u32 plane, u32 x, u32 y) {
    return u8(1 + 7 * (std::min(y, (kHeight >> plane) - 1) >> (1 - plane)) +
              (std::min(x, (kWidth >> plane) - 1) >> (1 - plane)));
  };
  for (u32 plane = 0; plane < 2; ++plane) {
    for (u32 y = 0; y < kHeight >> plane; ++y) {
      for (u32 x = 0; x < kWidth >> plane; ++x) {
        getSample(picture, plane, x, y) = getColor(plane, x, y);
      }
    }
  }

  XepH264PictureRequest* const request = NewPicture();
  ASSERT_EQ(set.Process(&device, request), kResultOk);
  VideoResource* const copy = request->control.inputPicture->resource;
  for (u32 plane = 0; plane < 2; ++plane) {
    for (u32 y = 0; y < 32u >> plane; ++y) {
      for (u32 x = 0; x < 64u >> plane; ++x) {
        ASSERT_EQ(getSample(copy, plane, x, y), getColor(plane, x, y))
            << plane << ": " << x << ", " << y;
      }
    }
  }
  request->Recycle(&device);
}

TEST_F(EncodeResourceSetTest, AFailureLeavesNothingBehind) {
  device.failBlit = 1;
  XepH264PictureRequest* const request = NewPicture();
  EXPECT_NE(set.Process(&device, request), kResultOk);
  EXPECT_EQ(request->control.inputPicture->resource, picture);

  last.result = kResultFailed;
  EXPECT_EQ(set.Process(&device, request), kResultFailed);
  request->Recycle(&device);
  last.result = kResultOk;
  XepH264PictureRequest* const next = NewPicture();
  ASSERT_EQ(set.Process(&device, next), kResultOk);
  EXPECT_EQ(GetPackages(*next).size(), 2u);  // the firmware has not heard them
  next->Recycle(&device);
}

}  // namespace
}  // namespace roz
