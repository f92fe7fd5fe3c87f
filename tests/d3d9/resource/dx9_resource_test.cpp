#include "d3d9/resource/dx9_resource.h"

#include <gtest/gtest.h>

#include <cstring>

#include "core/device/device_shell.h"
#include "core/device/video_device.h"
#include "core/resource/resource_create_desc.h"
#include "core/resource/resource_manager.h"
#include "core/resource/video_resource.h"
#include "d3d9/device/host_boundary.h"
#include "d3d9/resource/d3d_format.h"
#include "frontend/heap_placement.h"
#include "gpu/surfaces/surface_base.h"
#include "standin/dx9_host.h"
#include "standin/machine.h"

namespace roz {
namespace {

// The GPU may write all rows of a plane.
void ExpectRoomForPlanes(Dx9Host& host, VideoResource& resource) {
  for (const PlaneSetKind kind : {kFrame, kTopField, kBottomField}) {
    const SurfacePlanes* const view = resource.GetPlaneSet(kind);
    for (u32 index = 0; view != nullptr && index < view->Count(); ++index) {
      const SurfaceBase& plane = *view->GetPlane(index);
      const u64 skipped = kind == kBottomField && !resource.ownLayout
                              ? plane.pitch * plane.bytesPerElement / 2
                              : 0;  // the rows of the other field lie between
      EXPECT_NE(host.memory.At(plane.GetGpuAddress(), plane.GetAllocationSize() - skipped), nullptr)
          << "plane " << index << " of view " << kind;
    }
  }
}

class Dx9Resources : public testing::Test {
 protected:
  void SetUp() override {
    GetMachine().registry[kAdapterRegistryPath] = {};
    ASSERT_TRUE(host.CreateDevice());
    objects = host.CountObjects();
  }
  void TearDown() override {
    EXPECT_EQ(host.CountObjects(), objects);
    host.DestroyDevice();
    EXPECT_EQ(host.CountObjects(), 0u);
  }

  void ExpectRoomForPlanes(VideoResource& resource) { roz::ExpectRoomForPlanes(host, resource); }

  Dx9Host host{mmdllInitUMDFuncs, GpuVariant::k130c};
  u32 objects = 0;
};

TEST_F(Dx9Resources, OfTheApplicationAreLockedWhereTheHostSays) {
  const u32 formats[] = {21,
                         22,
                         23,
                         35,
                         113,
                         156,
                         MakeFourCc("NV12"),
                         MakeFourCc("YUY2"),
                         MakeFourCc("P010"),
                         MakeFourCc("YV12")};
  for (const u32 format : formats) {
    SCOPED_TRACE(format);
    const u32 handle = host.CreateResource(format, 64, 32, 0);
    VideoResource* const resource = host.GetWrapper(handle);
    ASSERT_NE(resource, nullptr);
    EXPECT_EQ(GetResourceFromHandles(host.device, handle, 0), resource);
    ASSERT_TRUE(resource->planesReady);
    ASSERT_EQ(resource->Lock(host.device, 0), kResultOk);
    EXPECT_EQ(resource->Lock(host.device, 0), 0) << "twice";
    EXPECT_EQ(GetFramePlane(resource, 0)->cpuAddress, host.GetPixels(handle));
    ExpectRoomForPlanes(*resource);
    EXPECT_EQ(resource->Unlock(host.device), kResultOk);
    EXPECT_EQ(resource->Unlock(host.device), 0);
    host.DestroyResource(handle);
  }
}

TEST_F(Dx9Resources, OfTheLibraryComeFromTheHostAndGoBack) {
  VideoResource* resource = nullptr;
  ASSERT_EQ(host.device->CreateResource(&resource, 64, 32, ResourceFormat::NV12,
                                        {.heapType = kHeapPreferLocal}),
            kResultOk);
  EXPECT_EQ(resource->width, 64);
  EXPECT_EQ(host.CountObjects(), objects + 1);
  host.device->DestroyResource(resource);

  EXPECT_EQ(host.device->CreateResource(&resource, 64, 32, ResourceFormat::BitStreamData, {}), 0);
  host.failCall = host.callCount + 1;
  EXPECT_EQ(host.device->CreateResource(&resource, 64, 32, ResourceFormat::NV12, {}), 0);
}

TEST_F(Dx9Resources, AreRefusedInPoolsThatDontExist) {
  HostAllocationBlock block = {.width = 64, .height = 32};
  for (const u32 pool : {0, 6}) {
    const D3DDDIARG_CREATERESOURCE arguments = {.format = 21, .pool = pool};
    EXPECT_EQ(host.library.createResource(host.device, &arguments, 0, &block), nullptr);
  }
  const D3DDDIARG_CREATERESOURCE target = {
      .format = 21, .pool = 1, .flags = kResourceProcessorTarget};
  EXPECT_EQ(host.library.createResource(host.device, &target, 0, &block), nullptr);

  const D3DDDIARG_CREATERESOURCE buffer = {
      .format = 156, .pool = 5, .flags = kResourceCompressedBuffer};
  VideoResource* const resource = host.library.createResource(host.device, &buffer, 0, &block);
  ASSERT_NE(resource, nullptr);
  EXPECT_TRUE(resource->decoderMemory);
  EXPECT_EQ(block.format, 22);
  EXPECT_EQ(block.flags, 0x10);
  host.library.destroyResource(host.device, resource);
}

TEST(Dx9TiledPictures, HaveTheRoomThatTheyNeed) {
  for (const GpuVariant variant : {GpuVariant::k135a, GpuVariant::k135b, GpuVariant::k135c}) {
    SCOPED_TRACE(u32(variant));
    GetMachine().registry[kAdapterRegistryPath] = {};
    Dx9Host host(mmdllInitUMDFuncs, variant);
    host.adapter.SetInformation(12336, 0b101);  // an overlay, and pictures may be tiled
    ASSERT_TRUE(host.CreateDevice());
    VideoResource& picture =
        *host.GetWrapper(host.CreateResource(MakeFourCc("NV12"), 1920, 1088, 0));
    ASSERT_TRUE(picture.tiledLayoutAvailable);
    for (const ResourceFormat format :
         {ResourceFormat::NV12Tiled, ResourceFormat::NV12Stacked, ResourceFormat::NV12}) {
      ASSERT_EQ(picture.SetupPlanes(host.device), kResultOk);
      ASSERT_EQ(picture.ChangeLayoutFormat(host.device, format), kResultOk);
      ExpectRoomForPlanes(host, picture);
    }
    host.DestroyDevice();
    EXPECT_EQ(host.CountObjects(), 0u);
  }
}

TEST_F(Dx9Resources, LieWhereTheHeapTypeSays) {
  HostAllocationBlock block;
  ApplyHeapPreferences(host.device, 3, false, &block);
  EXPECT_EQ(block.heapCount, 2);
  EXPECT_EQ(block.heaps[0], 1);
  ApplyHeapPreferences(host.device, 12, false, &block);
  EXPECT_EQ(block.heaps[1], 2) << "like type 5";
}

TEST(D3dFormats, LeadThereAndBack) {
  EXPECT_EQ(SurfaceFormatFromD3d(24), ResourceFormat::ARGB1555);
  EXPECT_EQ(D3dFormatFromSurfaceFormat(ResourceFormat::ARGB1555), 25);
  EXPECT_EQ(GetAllocationFormat(ResourceFormat::ARGB1555), 24);
  EXPECT_EQ(SurfaceFormatFromD3d(116), ResourceFormat::X32B32G32R32F);
  EXPECT_EQ(D3dFormatFromSurfaceFormat(ResourceFormat::X32B32G32R32F), 0);
  EXPECT_EQ(SurfaceFormatFromD3d(114), ResourceFormat::Invalid);
}

}  // namespace
}  // namespace roz
