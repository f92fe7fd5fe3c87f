#include "decode/buffers/reference_surface_cache.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <array>
#include <cstring>
#include <initializer_list>

#include "core/resource/resource_create_desc.h"
#include "core/resource/video_resource.h"
#include "decode/decode_records.h"
#include "gpu/surfaces/surface_base.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

constexpr u8 kNone = KdxReferenceList::kNone;

class ReferenceSurfaceCacheTest : public testing::Test {
 protected:
  ReferenceSurfaceCacheTest() {
    device.decodeBufferOptions = std::make_unique<DecodeBufferOptions>();
  }
  ~ReferenceSurfaceCacheTest() override {
    cache.Release(&device);
    EXPECT_EQ(device.liveResources, 0u);
  }

  Result Prepare(u8 id, std::initializer_list<u8> references) {
    list.currentId = id;
    list.referenceCount = u32(references.size());
    std::ranges::copy(references, list.referenceIds);
    return cache.Prepare(&device, format, list);
  }
  std::array<VideoResource*, 17> Surfaces() {
    DecodeSubmission work;
    cache.FillSubmission(&work);
    return std::to_array(work.referenceSurfaces);
  }
  std::array<u32, 42> Block() {
    std::array<u32, 42> words;
    cache.WriteBlock(list, reinterpret_cast<u8*>(words.data()));
    return words;
  }
  static u32 GetAddress(VideoResource* surface) {
    return u32(GetFramePlane(surface, 0)->GetGpuAddress());
  }

  FakeVideoDevice device;
  ReferenceSurfaceCache cache;
  ReferenceSurfaceCache::Format format = {
      .width = 1921, .height = 1088, .alignment = 32, .memoryRegion = 5};
  KdxReferenceList list;
};

TEST_F(ReferenceSurfaceCacheTest, KeepsSurfacesWhileTheyAreReferredTo) {
  ASSERT_EQ(Prepare(0, {kNone, kNone}), kResultOk);
  VideoResource* const zero = Surfaces()[0];
  EXPECT_EQ(zero->width, 1952u);
  EXPECT_EQ(static_cast<FakeResource*>(zero)->desc.value, 3185664u);
  EXPECT_EQ(Block()[7], 0u);

  ASSERT_EQ(Prepare(1, {0x80, kNone}), kResultOk);  // bit 7 does not count
  VideoResource* const one = Surfaces()[0];
  EXPECT_EQ(Surfaces()[1], zero);

  // Index 5 was never decoded: a picture that was takes its place.
  ASSERT_EQ(Prepare(2, {5, 1, 0, kNone}), kResultOk);
  EXPECT_EQ(device.liveResources, 3u);
  const auto words = Block();
  EXPECT_EQ(words[7], 3u);
  EXPECT_EQ(words[10], GetAddress(one));
  EXPECT_EQ(words[11], GetAddress(one));
  EXPECT_EQ(words[12], GetAddress(zero));
  EXPECT_EQ(words[13], 0u);
  EXPECT_EQ(words[8], GetAddress(Surfaces()[0]));

  // Nothing refers to any: one is used again, the others go.
  ASSERT_EQ(Prepare(3, {kNone}), kResultOk);
  EXPECT_EQ(device.liveResources, 1u);
  EXPECT_EQ(Surfaces()[1], nullptr);
}

TEST_F(ReferenceSurfaceCacheTest, AnIndexInUseSharesItsSurface) {
  ASSERT_EQ(Prepare(4, {kNone}), kResultOk);
  VideoResource* const surface = Surfaces()[0];
  for (u32 i = 0; i < 3; ++i) {  // the second field of a picture, for example
    ASSERT_EQ(Prepare(4, {4}), kResultOk);
    EXPECT_EQ(Surfaces()[0], surface);
    EXPECT_EQ(Surfaces()[1], surface);
  }
  EXPECT_EQ(device.liveResources, 1u);

  // Of another size, it needs another surface: all have one layout.
  format.width = 64;
  ASSERT_EQ(Prepare(4, {4}), kResultOk);
  EXPECT_EQ(device.liveResources, 1u);
  EXPECT_EQ(Block()[7], 0u);
  ASSERT_EQ(Prepare(5, {4}), kResultOk);
  EXPECT_EQ(Surfaces()[1]->width, 64u);
  EXPECT_EQ(device.liveResources, 2u);
}

TEST_F(ReferenceSurfaceCacheTest, OnlyProtectedPicturesReferToBothKinds) {
  ASSERT_EQ(Prepare(0, {kNone}), kResultOk);
  VideoResource* const open = Surfaces()[0];
  format.isProtected = true;
  ASSERT_EQ(Prepare(0, {0}), kResultOk);
  EXPECT_TRUE(Surfaces()[0]->protectedContent);
  EXPECT_EQ(Surfaces()[1], open);
  ASSERT_EQ(Prepare(1, {0}), kResultOk);
  EXPECT_TRUE(Surfaces()[1]->protectedContent);
  format.isProtected = false;
  ASSERT_EQ(Prepare(2, {0, 1}), kResultOk);
  EXPECT_EQ(Block()[7], 0u);
}

TEST_F(ReferenceSurfaceCacheTest, TenBitSurfacesAreWiderAndUsedAgain) {
  format = {.width = 100, .height = 50, .alignment = 32, .memoryRegion = 5};
  list.tenBit = true;
  ASSERT_EQ(Prepare(0, {kNone}), kResultOk);
  VideoResource* const surface = Surfaces()[0];
  EXPECT_EQ(surface->width, 192u);
  const auto words = Block();
  EXPECT_EQ(words[1], 128u);
  EXPECT_EQ(words[3], 64u * 192);
  EXPECT_EQ(words[4], 64u);
  EXPECT_EQ(words[6], 32u * 192);
  ASSERT_EQ(Prepare(1, {kNone}), kResultOk);
  EXPECT_EQ(Surfaces()[0], surface);
}

TEST_F(ReferenceSurfaceCacheTest, WithoutASurfaceThePictureFails) {
  ASSERT_EQ(Prepare(0, {kNone}), kResultOk);
  device.failCreation = 1;
  EXPECT_EQ(Prepare(1, {0}), kResultFailed);
  ASSERT_EQ(Prepare(1, {0}), kResultOk);
  EXPECT_NE(Surfaces()[1], nullptr);
}

}  // namespace
}  // namespace roz
