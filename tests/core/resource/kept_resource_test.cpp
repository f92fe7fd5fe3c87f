#include "core/resource/kept_resource.h"

#include <gtest/gtest.h>

#include <vector>

#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

VideoResource* CreatePicture(FakeVideoDevice* device) {
  VideoResource* picture = nullptr;
  device->CreateResource(&picture, 16, 16, ResourceFormat::X8, {.heapType = kHeapPreferLocal});
  return picture;
}

TEST(KeptResource, IsLostInAllPlacesWhenItGoes) {
  FakeVideoDevice device;
  VideoResource *const gone = CreatePicture(&device), *const stays = CreatePicture(&device);
  std::vector<KeptResource> kept = {gone, stays, gone, nullptr};
  kept.push_back(kept[0]);  // moves them all
  kept.erase(kept.begin());
  KeptResource changed = gone;
  changed = stays;

  device.DestroyResource(gone);
  EXPECT_EQ(kept[0], stays);
  EXPECT_EQ(changed, stays);
  EXPECT_EQ(kept[1], nullptr);
  EXPECT_EQ(kept[3], nullptr);
  EXPECT_TRUE(kept[1].IsLost() && kept[3].IsLost());
  EXPECT_FALSE(kept[2].IsLost());  // there was none

  const KeptResource copy = kept[1];
  EXPECT_TRUE(copy.IsLost());
  kept[1] = nullptr;
  EXPECT_FALSE(kept[1].IsLost());
  device.DestroyResource(stays);
  EXPECT_EQ(changed, nullptr);
}

}  // namespace
}  // namespace roz
