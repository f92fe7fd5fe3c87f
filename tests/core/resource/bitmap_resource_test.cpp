#include "core/resource/bitmap_resource.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "core/resource/video_resource.h"
#include "platform/rounding.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

// Four images of 2 x 2 pixels. The bytes of their pixels count up from 1; rows end with padding.
std::vector<u8> MakeImages(u16 bitsPerPixel) {
  const u32 rowBytes = 2 * bitsPerPixel / 8, pitch = DivideUp(rowBytes, 4) * 4;
  std::vector<u8> data;
  u8 next = 1;
  for (u32 image = 0; image < 4; ++image) {
    std::vector<u8> file(54 + 2 * pitch);
    file[18] = file[22] = 2;
    file[28] = u8(bitsPerPixel);
    for (u32 y = 0; y < 2; ++y) {
      for (u32 x = 0; x < rowBytes; ++x) file[54 + y * pitch + x] = next++;
    }
    data.insert(data.end(), file.begin(), file.end());
  }
  return data;
}

class BitmapResource : public testing::Test {
 protected:
  u32 GetPixel(u32 image, u32 x, u32 y) {
    const u32 pitch = static_cast<FakeResource*>(images[image])->picture.planes[0].pitch;
    u32 pixel = 0;
    std::memcpy(&pixel, device.GetPixels(images[image]) + y * pitch + x * 4, 4);
    return pixel;
  }

  FakeVideoDevice device;
  VideoResource* images[4] = {};
};

TEST_F(BitmapResource, TurnsRowsAndFillsAlpha) {
  const std::vector<u8> data = MakeImages(24);
  ASSERT_EQ(data.size(), 4u * 70);
  ASSERT_EQ(CreateResourceFromBitmap(&device, images, data.data(), u32(data.size())), kResultOk);
  EXPECT_EQ(images[0]->format, ResourceFormat::ARGB8888);
  EXPECT_EQ(GetPixel(0, 0, 1), 0xFF030201u);
  EXPECT_EQ(GetPixel(0, 1, 0), 0xFF0C0B0Au);
  EXPECT_EQ(GetPixel(3, 0, 1), 0xFF272625u);
}

TEST_F(BitmapResource, KeepsAlphaOfFourBytePixels) {
  const std::vector<u8> data = MakeImages(32);
  ASSERT_EQ(CreateResourceFromBitmap(&device, images, data.data(), u32(data.size())), kResultOk);
  EXPECT_EQ(GetPixel(0, 0, 1), 0x04030201u);
  EXPECT_EQ(GetPixel(1, 1, 0), 0x201F1E1Du);
}

TEST_F(BitmapResource, RefusesWhatItCannotRead) {
  constexpr struct {
    const char* name;
    u32 offset;
    u8 value;
  } kFaults[] = {
      {"SixteenBits", 3 * 70 + 28, 16}, {"OddDepth", 28, 25},
      {"Compressed", 70 + 30, 1},       {"NoRows", 22, 0},
      {"RowsTopDown", 25, 0xFF},        {"RowsBeyondTheData", 3 * 70 + 22, 3},
      {"SizeThatWraps", 21, 0x80},
  };
  for (const auto& fault : kFaults) {
    SCOPED_TRACE(fault.name);
    std::vector<u8> data = MakeImages(24);
    data[fault.offset] = fault.value;
    EXPECT_EQ(CreateResourceFromBitmap(&device, images, data.data(), u32(data.size())),
              kResultFailed);
    EXPECT_EQ(device.liveResources, 0u);
    EXPECT_EQ(images[0], nullptr);
  }
  const std::vector<u8> data = MakeImages(24);
  EXPECT_EQ(CreateResourceFromBitmap(&device, images, data.data(), 4 * 70 - 1), kResultFailed);
  EXPECT_EQ(CreateResourceFromBitmap(&device, images, data.data(), 53), kResultFailed);
  EXPECT_EQ(CreateResourceFromBitmap(&device, images, nullptr, 0), kResultFailed);
}

TEST_F(BitmapResource, FailedLockLeavesNothing) {
  const std::vector<u8> data = MakeImages(24);
  device.failLock = 2;
  EXPECT_EQ(CreateResourceFromBitmap(&device, images, data.data(), u32(data.size())),
            kResultFailed);
  EXPECT_EQ(device.liveResources, 0u);
}

}  // namespace
}  // namespace roz
