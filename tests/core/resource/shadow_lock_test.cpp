#include <gtest/gtest.h>

#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "gpu/surfaces/surface_base.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

class ShadowLock : public testing::Test {
 protected:
  ShadowLock() {
    device.CreateResource(&resource, 32, 16, ResourceFormat::NV12,
                          {.heapType = kHeapPreferInvisible});
    *device.GetPixels(resource) = 1;
  }
  ~ShadowLock() override {
    if (resource != nullptr) device.DestroyResource(resource);
    EXPECT_EQ(device.liveResources, 0u);
  }

  u8* Lock(u32 flags) {
    void* address = nullptr;
    u32 pitch = 0;
    EXPECT_EQ(resource->LockThroughShadow(&device, flags, &address, &pitch), kResultOk);
    EXPECT_GE(pitch, 32u);
    return static_cast<u8*>(address);
  }

  FakeVideoDevice device;
  VideoResource* resource = nullptr;
};

TEST_F(ShadowLock, LastUnlockCopiesBack) {
  u8* const pixels = Lock(0);
  EXPECT_EQ(*pixels, 1);
  EXPECT_EQ(Lock(0), pixels);
  *pixels = 2;
  EXPECT_EQ(resource->UnlockThroughShadow(&device), kResultFailed);
  EXPECT_EQ(*device.GetPixels(resource), 1);
  EXPECT_EQ(resource->UnlockThroughShadow(&device), kResultOk);
  EXPECT_EQ(*device.GetPixels(resource), 2);
  EXPECT_EQ(resource->UnlockThroughShadow(&device), kResultFailed);
  EXPECT_FALSE(resource->IsHeldByCpu());

  ASSERT_EQ(device.fences.size(), 8u);  // around each copy
  EXPECT_EQ(device.fences.front().kind, FenceEvent::kWaitToRead);
  EXPECT_EQ(device.fences.front().resource, resource);
  EXPECT_EQ(device.fences.back().kind, FenceEvent::kWritten);
  EXPECT_EQ(device.fences.back().resource, resource);
}

TEST_F(ShadowLock, ProtectedPicturesStayWithTheGpu) {
  resource->protectedContent = true;
  void* address = nullptr;
  EXPECT_EQ(resource->LockThroughShadow(&device, 0, &address, nullptr), kResultFailed);
  EXPECT_EQ(address, nullptr);
  EXPECT_EQ(device.liveResources, 1u) << "no copy";
}

TEST_F(ShadowLock, CopiesBackUnlessAllLocksWereReadOnly) {
  *Lock(kLockReadOnly) = 2;
  resource->UnlockThroughShadow(&device);
  EXPECT_EQ(*device.GetPixels(resource), 1);

  Lock(kLockReadOnly);
  *Lock(0) = 3;
  Lock(kLockReadOnly);
  for (u32 i = 0; i < 3; ++i) resource->UnlockThroughShadow(&device);
  EXPECT_EQ(*device.GetPixels(resource), 3);
}

TEST_F(ShadowLock, FetchesThePictureAgainOnceItWasWritten) {
  Lock(kLockReadOnly);
  resource->UnlockThroughShadow(&device);
  *device.GetPixels(resource) = 4;
  resource->NotifyAccess(&device, kAccessRead);
  EXPECT_EQ(*Lock(kLockReadOnly), 1);
  resource->UnlockThroughShadow(&device);
  resource->NotifyAccess(&device, kAccessWrite);
  EXPECT_EQ(*Lock(kLockReadOnly), 4);
  resource->UnlockThroughShadow(&device);
}

TEST_F(ShadowLock, FailureTakesNoLock) {
  void* address = nullptr;
  device.failCreation = 1;
  EXPECT_EQ(resource->LockThroughShadow(&device, 0, &address, nullptr), kResultFailed);
  device.failBlit = 1;
  EXPECT_EQ(resource->LockThroughShadow(&device, 0, &address, nullptr), kResultFailed);
  device.locksAreBusy = true;
  EXPECT_EQ(resource->LockThroughShadow(&device, kLockNoWait, &address, nullptr), kResultBusy);
  EXPECT_EQ(address, nullptr);
  EXPECT_EQ(resource->UnlockThroughShadow(&device), kResultFailed);

  EXPECT_EQ(*Lock(0), 1);  // the copy that had failed is made up for
  device.failBlit = 1;
  EXPECT_EQ(resource->UnlockThroughShadow(&device), kResultFailed);
}

TEST_F(ShadowLock, OpenLocksEndWithTheShadow) {
  *Lock(0) = 2;
  Lock(0);
  resource->ReleaseShadow(&device);
  EXPECT_EQ(*device.GetPixels(resource), 2);
  EXPECT_EQ(device.liveResources, 1u);

  Lock(0);
  resource->Lock(&device, 0);
  device.DestroyResource(resource);
  resource = nullptr;
}

// Pictures that only the GPU can read are converted on the way.
TEST(ShadowLockOfTiledPicture, IsPlainNv12) {
  class Blitter : public SurfaceBlitter {
   public:
    Result BltWithFormats(VideoDevice*, VideoResource* to, VideoResource* from, const FloatRect*,
                          const FloatRect*, const BlitParams&) override {
      formats.push_back(to->format);
      return kResultOk;
    }
    std::vector<ResourceFormat> formats;

   protected:
    Result BltFallback(VideoDevice*, VideoResource*, VideoResource*, const FloatRect&,
                       const FloatRect&, const BlitParams&) override {
      return kResultFailed;
    }
    Result ColorFillImpl(VideoDevice*, VideoResource*, u32, const FloatRect&) override {
      return kResultFailed;
    }
  };

  FakeVideoDevice device;
  device.surfaceBlitter = std::make_unique<Blitter>();
  VideoResource* resource = nullptr;
  device.CreateResource(&resource, 32, 16, ResourceFormat::NV12Stacked,
                        {.heapType = kHeapPreferInvisible});
  EXPECT_EQ(resource->LockThroughShadow(&device, 0, nullptr, nullptr), kResultOk);
  EXPECT_EQ(resource->UnlockThroughShadow(&device), kResultOk);
  EXPECT_EQ(static_cast<Blitter&>(*device.surfaceBlitter).formats,
            (std::vector{ResourceFormat::NV12, ResourceFormat::NV12Stacked}));
  device.DestroyResource(resource);
}

TEST(BlobSlots, KeepsOneRecordForEachSlot) {
  BlobSlots blobs;
  const ShadowLockRecord first = {.reported = 1, .flags = 2}, second = {.flags = 3};
  EXPECT_EQ(blobs.Get(kBlobShadowLock), nullptr);
  EXPECT_EQ(blobs.Store(kBlobShadowLock, nullptr), kResultFailed);
  EXPECT_EQ(blobs.Store(kBlobSlotCount, &first), kResultFailed);
  EXPECT_EQ(blobs.Store(u32(-1), &first), kResultFailed);
  EXPECT_EQ(blobs.Get(u32(-1)), nullptr);

  EXPECT_EQ(blobs.Store(kBlobShadowLock, &first), kResultOk);
  void* const record = blobs.Get(kBlobShadowLock);
  EXPECT_EQ(blobs.Store(kBlobShadowLock, &second), kResultOk);
  EXPECT_EQ(blobs.Get(kBlobShadowLock), record);
  EXPECT_EQ(static_cast<ShadowLockRecord*>(record)->flags, 3u);
  EXPECT_EQ(blobs.Get(kBlobDecode), nullptr);
}

}  // namespace
}  // namespace roz
