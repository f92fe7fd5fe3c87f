#include "compute/memory_object.h"

#include <algorithm>
#include <numeric>

#include "compute/host_access.h"
#include "tests/compute/compute_fixture.h"

namespace roz {
namespace {

using KnvBuffer = Compute;

TEST_F(KnvBuffer, IsNearlySquareInMemory) {
  struct Case {
    u32 bytes, width, height;
  };
  for (const Case& test : {Case{1, 1024, 1}, Case{4096, 1024, 4}, Case{1 << 20, 2048, 512}}) {
    i32 error = 1;
    KnvMemObject* const buffer = KnvCreateBuffer(context, 0, test.bytes, nullptr, &error);
    ASSERT_NE(buffer, nullptr);
    EXPECT_EQ(error, kKnvSuccess);
    EXPECT_EQ(buffer->byteSize, test.bytes);
    EXPECT_EQ(buffer->flags, kKnvReadWrite);
    EXPECT_EQ(buffer->backing->width, test.width);
    EXPECT_EQ(buffer->backing->height, test.height);
    EXPECT_EQ(buffer->backing->format, ResourceFormat::X8);
    KnvReleaseObject(buffer);
  }
}

TEST_F(KnvBuffer, RefusesFlagsThatDoNotFitTogether) {
  const u8 data[4] = {};
  struct Case {
    const char* name;
    u64 flags;
    const void* data;
    i32 error;
  };
  const Case cases[] = {
      {"read-only and write-only", kKnvReadOnly | kKnvWriteOnly, nullptr, kKnvInvalidValue},
      {"host memory in use", kKnvUseHostPointer, data, kKnvInvalidValue},
      {"two kinds of host access", kKnvHostReadOnly | kKnvHostNoAccess, nullptr, kKnvInvalidValue},
      {"nothing to copy", kKnvCopyHostPointer, nullptr, kKnvInvalidValue},
      {"good", kKnvCopyHostPointer | kKnvHostAccessible | kKnvHostReadOnly, data, kKnvSuccess},
  };
  for (const Case& test : cases) {
    i32 error = 1;
    KnvMemObject* const buffer = KnvCreateBuffer(context, test.flags, 4, test.data, &error);
    EXPECT_EQ(error, test.error) << test.name;
    EXPECT_EQ(buffer != nullptr, test.error == kKnvSuccess) << test.name;
    KnvReleaseObject(buffer);
  }
}

TEST_F(KnvBuffer, LeavesNothingBehindWhenItCannotBeMade) {
  const u8 data[4] = {};
  i32 error = 0;
  EXPECT_EQ(KnvCreateBuffer(nullptr, 0, 4, nullptr, &error), nullptr);
  EXPECT_EQ(error, kKnvInvalidContext);

  device.failCreation = 1;
  EXPECT_EQ(KnvCreateBuffer(context, 0, 4, nullptr, &error), nullptr);
  EXPECT_EQ(error, kKnvOutOfResources);

  device.failLock = 1;
  device.failCreation = 2;  // neither locked nor copied
  error = 0;
  EXPECT_EQ(KnvCreateBuffer(context, kKnvCopyHostPointer, 4, data, &error), nullptr);
  EXPECT_EQ(error, kKnvOutOfResources);
  EXPECT_EQ(device.liveResources, 0);
}

class KnvImage : public Compute {
 protected:
  KnvMemObject* Create(KnvImageFormat format, u32 width, u32 height, const void* data = nullptr,
                       i32* error = nullptr) {
    const KnvImageDesc desc = {.type = kKnvImage2D, .width = width, .height = height};
    return KnvCreateImage(context, data != nullptr ? u64(kKnvCopyHostPointer) : 0, &format, &desc,
                          0, data, error);
  }

  std::vector<u8> Read(KnvMemObject* image, u32 x, u32 y, u32 width, u32 height, u32 bytes) {
    std::vector<u8> data(bytes);
    const KnvTransferRequest request = {
        .readTo = data.data(), .origin = {x, y}, .region = {width, height, 1}};
    EXPECT_EQ(KnvImageHostTransfer(image, request), kResultOk);
    return data;
  }
};

std::vector<u8> CountUp(u32 bytes) {
  std::vector<u8> data(bytes);
  std::iota(data.begin(), data.end(), u8(1));
  return data;
}

// The rows of an image must lie within those of its surface, or transfers leave the resource.
TEST_F(KnvImage, FitsItsSurfaceInEveryFormat) {
  KnvImageFormat formats[200];
  u32 count = 0;
  ASSERT_EQ(KnvGetSupportedImageFormats(context, 200, formats, &count), kKnvSuccess);
  EXPECT_EQ(count, 104);
  for (const KnvImageFormat& format : std::span(formats, count)) {
    SCOPED_TRACE(testing::Message() << std::hex << format.order << " " << format.dataType);
    KnvMemObject* const image = Create(format, 64, 16);
    ASSERT_NE(image, nullptr);
    EXPECT_EQ(image->format, format);
    for (u32 i = 0; i < image->planeCount; ++i) {
      const KnvPlaneDesc& plane = image->planes[i];
      const SurfaceBase& surface = *image->GetPlaneSurface(i);
      EXPECT_EQ(plane.desc.width * KnvImageElementSize(plane.format),
                surface.width * surface.bytesPerElement);
      EXPECT_EQ(plane.desc.height, surface.height);
    }
    KnvReleaseObject(image);
  }
}

TEST_F(KnvImage, RefusesWhatItCannotBe) {
  const KnvImageFormat rgba = {kKnvOrderRGBA, kKnvUnorm8}, snorm16 = {kKnvOrderRGBA, kKnvSnorm16};
  const KnvImageDesc good = {.type = kKnvImage2D, .width = 4, .height = 4};
  KnvImageDesc array = good, solid = good, high = good;
  array.arraySize = 2;
  high.height = 0xFFFFFFFF;
  solid.type = 0x10F2;
  const struct {
    const KnvImageFormat* format;
    const KnvImageDesc* desc;
    i32 error;
  } cases[] = {{nullptr, &good, kKnvInvalidValue},    {&rgba, nullptr, kKnvInvalidValue},
               {&rgba, &array, kKnvInvalidImageDesc}, {&rgba, &solid, kKnvInvalidImageDesc},
               {&rgba, &high, kKnvInvalidImageDesc},  {&snorm16, &good, kKnvFormatNotSupported}};
  for (const auto& test : cases) {
    i32 error = 0;
    EXPECT_EQ(KnvCreateImage(context, 0, test.format, test.desc, 0, nullptr, &error), nullptr);
    EXPECT_EQ(error, test.error);
  }
}

TEST_F(KnvImage, OfAWholePictureHasSmallerPlanes) {
  KnvMemObject* const image = Create({kKnvOrderNv12, kKnvUnorm8}, 64, 32);
  ASSERT_EQ(image->planeCount, 2);
  EXPECT_EQ(image->planes[0].format, (KnvImageFormat{kKnvOrderR, kKnvUnorm8}));
  EXPECT_EQ(image->planes[1].format, (KnvImageFormat{kKnvOrderRG, kKnvUnorm8}));
  EXPECT_EQ(image->planes[1].desc.width, 32);
  EXPECT_EQ(image->planes[1].desc.height, 16);

  i32 error = 0;
  EXPECT_EQ(KnvCreatePlaneImage(context, image, 2, &error), nullptr);
  EXPECT_EQ(error, kKnvInvalidValue);
  KnvMemObject* const chroma = KnvCreatePlaneImage(nullptr, image, 1, &error);
  ASSERT_EQ(error, kKnvSuccess);
  EXPECT_EQ(chroma->desc.width, 32);
  EXPECT_EQ(chroma->planes[0].index, 1);

  KnvReleaseObject(image);
  EXPECT_EQ(device.liveResources, 1) << "the plane keeps its picture";
  KnvReleaseObject(chroma);
  EXPECT_EQ(device.liveResources, 0);
}

TEST_F(KnvImage, TakesAndGivesPicturesByPlanes) {
  struct Case {
    KnvImageFormat format;
    u32 bytes;
  };
  const Case cases[] = {{{kKnvOrderNv12, kKnvUnorm8}, 8 * 4 * 3 / 2},
                        {{kKnvOrderP010, kKnvUnorm16}, 2 * 8 * 4 * 3 / 2},
                        {{kKnvOrderYuy2, kKnvUnorm8}, 2 * 8 * 4},
                        {{kKnvOrderRGBA, kKnvFloat}, 16 * 8 * 4}};
  for (const Case& test : cases) {
    SCOPED_TRACE(testing::Message() << std::hex << test.format.order);
    const std::vector<u8> data = CountUp(test.bytes);
    KnvMemObject* const image = Create(test.format, 8, 4, data.data());
    ASSERT_NE(image, nullptr);
    EXPECT_EQ(Read(image, 0, 0, 8, 4, test.bytes), data);
    KnvReleaseObject(image);
  }
}

TEST_F(KnvImage, RoundsRegionsOfSmallerPlanes) {
  KnvMemObject* const image = Create({kKnvOrderNv12, kKnvUnorm8}, 16, 4);
  u32 origin[2] = {3, 0}, region[2] = {5, 4};
  KnvScalePlaneRegion(*image, image->planes[1], origin, region);
  EXPECT_EQ(origin[0], 2);
  EXPECT_EQ(region[0], 2);
  EXPECT_EQ(region[1], 2);
  KnvReleaseObject(image);
}

// Tiled memory, and memory that the CPU can't reach, are seen through a copy. Writing a part must
// not bring back what the copy held before in the other parts.
TEST_F(KnvImage, IsReadAndWrittenThroughACopyIfNeeded) {
  for (const bool isTiled : {true, false}) {
    SCOPED_TRACE(isTiled);
    KnvMemObject* const image = Create({kKnvOrderR, kKnvUint8}, 4, 2);
    if (isTiled) {
      image->GetPlaneSurface(0)->tileModeIndex = 13;
    } else {
      image->backing->cpuLockable = false;
    }
    u8* const pixels = device.GetPixels(image->backing);
    std::fill_n(pixels, 4, u8(1));
    EXPECT_EQ(Read(image, 0, 0, 4, 1, 4), std::vector<u8>(4, 1));
    EXPECT_EQ(device.liveResources, 2);

    std::fill_n(pixels, 4, u8(2));  // by the GPU
    const u8 written[2] = {7, 8};
    EXPECT_EQ(
        KnvImageHostTransfer(image, {.writeFrom = written, .origin = {1, 0}, .region = {2, 1, 1}}),
        kResultOk);
    EXPECT_EQ(std::vector<u8>(pixels, pixels + 4), (std::vector<u8>{2, 7, 8, 2}));
    EXPECT_EQ(device.liveResources, 2) << "one copy serves all";
    EXPECT_FALSE(image->backing->locked);
    KnvReleaseObject(image);
  }
}

TEST_F(KnvImage, ChangesItsFormatWithinItsRows) {
  KnvMemObject* const image = Create({kKnvOrderRGBA, kKnvUnorm8}, 16, 4);
  const KnvImageFormat wide = {kKnvOrderRGBA, kKnvFloat}, other = {kKnvOrderBGRA, kKnvUint8},
                       unknown = {kKnvOrderR, 1};
  i32 error = 1;
  KnvMemObject* const view = KnvCreateReformattedImage(context, image, &wide, &error);
  ASSERT_EQ(error, kKnvSuccess);
  EXPECT_EQ(view->desc.width, 4);
  EXPECT_EQ(image->desc.width, 16);
  KnvReleaseObject(view);

  image->GetPlaneSurface(0)->tileModeIndex = 13;
  EXPECT_EQ(KnvSetImageFormat(image, &wide), kKnvInvalidOperation) << "tiles are of elements";
  EXPECT_EQ(KnvSetImageFormat(image, &other), kKnvSuccess);
  EXPECT_EQ(image->format, other);
  image->GetPlaneSurface(0)->tileModeIndex = 0;
  EXPECT_EQ(KnvSetImageFormat(image, &unknown), kKnvInvalidOperation);
  EXPECT_EQ(KnvCreateReformattedImage(context, image, nullptr, &error), nullptr);
  EXPECT_EQ(error, kKnvInvalidImageFormat);
  KnvReleaseObject(image);
}

TEST_F(KnvImage, AnAliasOfAllPlanesIsABuffer) {
  KnvMemObject* const image = Create({kKnvOrderNv12, kKnvUnorm8}, 16, 4);
  KnvMemObject* const alias = KnvCreateImageAlias(context, image);
  EXPECT_EQ(alias->byteSize,
            image->GetPlaneSurface(0)->GetSize() + image->GetPlaneSurface(1)->GetSize());
  KnvReleaseObject(alias);
  KnvReleaseObject(image);
}

}  // namespace
}  // namespace roz
