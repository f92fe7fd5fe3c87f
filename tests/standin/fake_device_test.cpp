#include "standin/fake_device.h"

#include <gtest/gtest.h>

#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "gpu/commands/command_writer.h"
#include "gpu/surfaces/surface_base.h"

namespace roz {
namespace {

constexpr ResourceCreateDesc kLockable = {.heapType = kHeapPreferLocal};

TEST(FakeVideoDevice, BltCopiesPicturesOnTheCpu) {
  FakeVideoDevice device;
  VideoResource* from = nullptr;
  VideoResource* to = nullptr;
  ASSERT_EQ(device.CreateResource(&from, 64, 32, ResourceFormat::P010, kLockable), kResultOk);
  ASSERT_EQ(device.CreateResource(&to, 64, 32, ResourceFormat::P010, kLockable), kResultOk);

  ASSERT_EQ(from->Lock(&device, 0), kResultOk);
  const SurfaceBase* chroma = GetFramePlane(from, 1);
  EXPECT_EQ(chroma->width, 32u);
  reinterpret_cast<u32*>(chroma->cpuAddress)[chroma->pitch * 15 + 31] = 0x12345678;
  EXPECT_EQ(from->Unlock(&device), kResultOk);

  EXPECT_EQ(device.surfaceBlitter->BltWithFormats(&device, to, from), kResultOk);
  EXPECT_EQ(reinterpret_cast<u32*>(device.GetPixels(to, 1))[chroma->pitch * 15 + 31], 0x12345678u);

  device.DestroyResource(from);
  device.DestroyResource(to);
  EXPECT_EQ(device.liveResources, 0u);
}

TEST(FakeVideoDevice, FailsWhenToldTo) {
  FakeVideoDevice device;
  VideoResource* resources[3] = {};
  device.failCreation = 2;
  for (VideoResource*& resource : resources) {
    device.CreateResource(&resource, 16, 16, ResourceFormat::X8, kLockable);
  }
  ASSERT_NE(resources[0], nullptr);
  EXPECT_EQ(resources[1], nullptr);
  EXPECT_NE(resources[2], nullptr);

  device.locksAreBusy = true;
  EXPECT_EQ(resources[0]->Lock(&device, kLockNoWait), kResultBusy);
  EXPECT_EQ(resources[0]->Lock(&device, 0), kResultOk);
  device.isLost = true;
  EXPECT_EQ(resources[2]->Lock(&device, 0), kResultFailed);
  EXPECT_NE(device.SendEscape(1, 0, nullptr, 0, nullptr, 0), 0u);
}

}  // namespace
}  // namespace roz
