#include "encode/xep/pipeline/encode_resource_list.h"

#include <gtest/gtest.h>

#include <utility>
#include <vector>

#include "core/resource/resource_create_desc.h"
#include "encode/xep/pipeline/picture_request.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

TEST(EncodeResourceListTest, KeepsSixteenEntriesForItsNextPictures) {
  FakeVideoDevice device;
  EncodeResourceList list({64, 32, true});
  EXPECT_EQ(list.Get(nullptr), nullptr);  // it has its own

  std::vector<EncodeResourceEntry*> entries;
  for (u32 i = 0; i < 17; ++i) entries.push_back(list.GetOwn(&device));
  EXPECT_EQ(device.liveResources, 17u);
  const ResourceCreateDesc& desc = static_cast<FakeResource*>(entries[0]->resource.Get())->desc;
  EXPECT_EQ(desc.flags, 0x4011u);

  const VideoResource* const lastKept = entries[15]->resource;
  for (EncodeResourceEntry* const entry : entries) list.Put(&device, entry);
  EXPECT_EQ(device.liveResources, 16u);
  EncodeResourceEntry* const again = list.GetOwn(&device);
  EXPECT_EQ(again->resource, lastKept);
  list.Put(&device, again);
  list.ReleaseAll(&device);
  EXPECT_EQ(device.liveResources, 0u);

  device.failCreation = 1;
  EXPECT_EQ(list.GetOwn(&device), nullptr);
}

TEST(EncodeResourceListTest, ForgetsResourcesOfTheApplication) {
  FakeVideoDevice device;
  EncodeResourceList list;
  VideoResource* resource = nullptr;
  ASSERT_EQ(device.CreateDefaultResource(&resource, 64, 32, ResourceFormat::NV12), kResultOk);
  EncodeResourceEntry* const entry = list.Get(resource);
  ASSERT_EQ(entry->resource, resource);
  list.Put(&device, entry);
  EXPECT_EQ(entry->resource, nullptr);
  list.ReleaseAll(&device);
  EXPECT_EQ(device.liveResources, 1u);
  device.DestroyResource(resource);
}

TEST(PictureDataSize, CountsTheRowsOfAllPlanes) {
  FakeVideoDevice device;
  for (const auto& [format, bytes] : {std::pair{ResourceFormat::NV12, 256 * 32 * 3 / 2u},
                                      {ResourceFormat::P010, 512 * 32 * 3 / 2u},
                                      {ResourceFormat::XRGB8888, 1024 * 32u}}) {
    VideoResource* picture = nullptr;
    ASSERT_EQ(device.CreateDefaultResource(&picture, 256, 32, format), kResultOk);
    EXPECT_EQ(GetPictureDataSize(*picture), bytes);
    device.DestroyResource(picture);
  }
}

}  // namespace
}  // namespace roz
