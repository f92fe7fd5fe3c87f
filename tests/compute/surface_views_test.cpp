#include "compute/surface_views.h"

#include "capability/manager/cap_manager.h"
#include "compute/event.h"
#include "compute/host_access.h"
#include "tests/compute/compute_fixture.h"

namespace roz {
namespace {

using SurfaceViews = Compute;

TEST_F(SurfaceViews, ShowAPlaneInTheWantedFormat) {
  VideoResource* const picture = MakeHostResource(70, 16, ResourceFormat::NV12);
  struct Case {
    u32 plane;
    KnvImageFormat format;
    u32 width, height;
  };
  const Case cases[] = {{0, {kKnvOrderR, kKnvUnorm8}, 70, 16},
                        {0, {kKnvOrderRGBA, kKnvUnorm8}, 18, 16},
                        {1, {kKnvOrderRG, kKnvUnorm8}, 35, 8},
                        {2, {kKnvOrderR, kKnvUnorm8}, 0, 0},
                        {0, {kKnvOrderRG, kKnvFloat}, 0, 0}};
  for (const Case& test : cases) {
    KnvMemObject* const image =
        KnvCreateImageFromSurfacePlane(context, picture, test.plane, test.format);
    ASSERT_EQ(image != nullptr, test.width != 0);
    if (image == nullptr) continue;
    EXPECT_EQ(image->desc.width, test.width);
    EXPECT_EQ(image->desc.height, test.height);
    EXPECT_EQ(image->planes[0].index, test.plane);
    KnvReleaseObject(image);
  }
}

TEST_F(SurfaceViews, GiveAPlaneAsABuffer) {
  VideoResource* const picture = MakeHostResource(64, 16, ResourceFormat::NV12);
  KnvMemObject* const buffer = KnvCreateSurfaceImageForPlane(context, picture, 1);
  ASSERT_NE(buffer, nullptr);
  EXPECT_EQ(buffer->planeCount, 1);
  EXPECT_EQ(buffer->planes[0].index, 1);
  EXPECT_EQ(buffer->desc.width, 0);
  EXPECT_EQ(buffer->byteSize, buffer->GetPlaneSurface(0)->GetSize());
  KnvReleaseObject(buffer);

  VideoResource* const fields = MakeHostResource(64, 16, ResourceFormat::NV12Stacked);
  EXPECT_EQ(KnvCreateSurfaceImageForPlane(context, fields, 0), nullptr);
  EXPECT_EQ(KnvCreateSurfaceImageForPlane(context, picture, 2), nullptr);
  EXPECT_EQ(KnvCreateSurfaceImageForPlane(context, nullptr, 0), nullptr);
}

[[gnu::stdcall]] u32 Agree(u32, u32, u32 bits, u32, u32) { return bits; }

TEST_F(SurfaceViews, ShareATextureOfTheDecoder) {
  constexpr KnvImageFormat kNv12 = {kKnvOrderNv12, kKnvUnorm8};
  VideoResource* const texture = MakeHostResource(64, 16, ResourceFormat::NV12Tiled);
  const u8 kept[2] = {5, 0};
  texture->blobs.Store(kBlobDecode, kept);

  i32 error = 1;
  KnvMemObject* image = KnvCreateFromD3D11Texture2D(context, texture, 77, &error);
  ASSERT_NE(image, nullptr);
  EXPECT_EQ(error, kKnvSuccess);
  EXPECT_EQ(image->backing, texture);
  EXPECT_EQ(image->format, kNv12);
  EXPECT_EQ(image->planes[1].format.order, kKnvOrderRG);
  EXPECT_EQ(image->planes[1].desc.width, 32);
  EXPECT_EQ(image->dx11Handle, 77);
  const u8* const mark = static_cast<const u8*>(texture->blobs.Get(kBlobDecode));
  EXPECT_EQ(mark[0], 5);
  EXPECT_EQ(mark[1], 1);
  KnvReleaseObject(image);

  device.shell->capManager = std::make_unique<CapManager>(true);
  RegisterExternalFeatureCallback(Agree, 1, 0);
  image = KnvCreateFromD3D11Texture2D(context, texture, 77, &error);
  RegisterExternalFeatureCallback(nullptr, 0, 0);
  ASSERT_NE(image, nullptr);
  EXPECT_NE(image->backing, texture);
  EXPECT_EQ(image->hostSide, texture);
  EXPECT_EQ(image->format, kNv12);
  KnvReleaseObject(image);

  EXPECT_EQ(KnvCreateFromD3D11Texture2D(context, texture, 0, &error), nullptr);
  EXPECT_EQ(error, kKnvInvalidDx11Resource);
  VideoResource* const fields = MakeHostResource(64, 16, ResourceFormat::NV12Stacked);
  EXPECT_EQ(KnvCreateFromD3D11Texture2D(context, fields, 77, &error), nullptr);
  EXPECT_EQ(error, kKnvOutOfResources);
}

TEST_F(SurfaceViews, AnswerQueries) {
  VideoResource* const picture = MakeHostResource(64, 16, ResourceFormat::ARGB8888);
  KnvMemObject* const image = KnvCreateImageForSurface(context, picture);
  struct Case {
    i32 (*ask)(KnvMemObject*, const KnvQuery&);
    u32 parameter, capacity;
    i32 error;
    u32 size, firstWord;
  };
  const Case cases[] = {{KnvGetMemObjectInfo, 0x1100, 4, kKnvSuccess, 4, 0x10F0},
                        {KnvGetMemObjectInfo, 0x1101, 8, kKnvSuccess, 8, 0},
                        {KnvGetMemObjectInfo, 0x1101, 4, kKnvInvalidValue, 0, 0},
                        {KnvGetMemObjectInfo, 0x1105, 4, kKnvSuccess, 4, 1},
                        {KnvGetMemObjectInfo, 0x1109, 4, kKnvInvalidValue, 0, 0},
                        {KnvGetImageInfo, 0x1110, 8, kKnvSuccess, 8, kKnvOrderBGRA},
                        {KnvGetImageInfo, 0x1110, 4, kKnvInvalidValue, 0, 0},
                        {KnvGetImageInfo, 0x1111, 4, kKnvSuccess, 4, 4},
                        {KnvGetImageInfo, 0x1114, 4, kKnvSuccess, 4, 64},
                        {KnvGetImageInfo, 0x22001, 4, kKnvSuccess, 4, 0}};
  for (const Case& test : cases) {
    SCOPED_TRACE(testing::Message() << std::hex << test.parameter << " " << test.capacity);
    u32 value[2] = {}, size = 0;
    EXPECT_EQ(test.ask(image, {test.parameter, test.capacity, value, &size}), test.error);
    EXPECT_EQ(size, test.size);
    EXPECT_EQ(value[0], test.firstWord);
    EXPECT_EQ(test.ask(nullptr, {test.parameter}), kKnvInvalidMemObject);
  }
  KnvReleaseObject(image);
}

// Applications may destroy a surface and go on.
TEST_F(SurfaceViews, AreLostWithTheirSurface) {
  VideoResource* const surface = MakeHostResource(64, 32, ResourceFormat::NV12);
  KnvMemObject* const image = KnvCreateImageForSurface(context, surface);
  KnvMemObject* const chroma = KnvCreatePlaneImage(context, image, 1);
  KnvMemObject* const buffer = KnvCreateBuffer(context, 0, 64, nullptr);
  KnvCommandQueue* const queue = KnvCreateCommandQueue(context, 0);
  const u32 origin[3] = {}, region[3] = {8, 8, 1};
  u8 read[1024] = {};
  KnvEvent *first = nullptr, *second = nullptr;
  const auto readBuffer = [&](const KnvEventList& events) {
    return KnvEnqueueReadWriteBuffer(queue, buffer, false, 0, 64, read, nullptr, events);
  };
  ASSERT_NE(KnvEnqueueMapBuffer(queue, image, true, kKnvMapWrite, 0, 4), nullptr);
  KnvEnqueueReadWriteImage(queue, chroma, false, origin, region, 0, 0, read, nullptr,
                           {.event = &first});
  readBuffer({1, &first});
  readBuffer({.event = &second});
  device.DestroyResource(surface);
  hostResources.clear();

  EXPECT_EQ(KnvWaitForEvent(first), kKnvInvalidOperation);
  EXPECT_EQ(KnvWaitForEvent(second), kKnvSuccess) << "what can never run holds nothing up";
  EXPECT_EQ(queue->Finish(), kKnvSuccess);
  EXPECT_FALSE(KnvIsTiled(*image));
  EXPECT_EQ(KnvEnqueueMapBuffer(queue, image, true, kKnvMapRead, 0, 4), nullptr);
  EXPECT_EQ(KnvEnqueueReadWriteImage(queue, chroma, true, origin, region, 0, 0, read, nullptr),
            kKnvInvalidOperation);
  for (KnvObject* object :
       std::initializer_list<KnvObject*>{first, second, image, chroma, buffer, queue}) {
    KnvReleaseObject(object);
  }
}

}  // namespace
}  // namespace roz
