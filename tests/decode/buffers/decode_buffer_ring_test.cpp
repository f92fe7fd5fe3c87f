#include "decode/buffers/decode_buffer_ring.h"

#include <gtest/gtest.h>

#include <cstring>
#include <vector>

#include "core/resource/resource_create_desc.h"
#include "decode/buffers/tiered_bitstream_pool.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

TEST(CreateDecodeBuffer, ChoosesTheShape) {
  FakeVideoDevice device;
  struct {
    u32 bytes, width, height;
  } constexpr kCases[] = {{1, 1024, 1}, {1000000, 1024, 977}, {1048576, 2048, 512}};
  for (const auto& c : kCases) {
    VideoResource* buffer = nullptr;
    ASSERT_EQ(CreateDecodeBuffer(&device, c.bytes, 5, kBufferForCpu, &buffer), kResultOk);
    EXPECT_EQ(buffer->width, c.width);
    EXPECT_EQ(buffer->height, c.height);
    const ResourceCreateDesc& desc = static_cast<FakeResource*>(buffer)->desc;
    EXPECT_EQ(desc.heapType, 5u);
    EXPECT_EQ(desc.flags & 0x401, 0x401u);
    EXPECT_EQ(desc.accessKind, 2u);
  }
  VideoResource* buffer = nullptr;
  EXPECT_EQ(CreateDecodeBuffer(&device, 0, 5, kBufferForCpu, &buffer), kResultFailed);
}

class DecodeBufferRingTest : public testing::Test {
 protected:
  ~DecodeBufferRingTest() override {
    ring.Release(&device);
    EXPECT_EQ(device.liveResources, 0u);
  }
  const u8* Bytes() { return device.GetPixels(ring.GetCurrent()); }

  FakeVideoDevice device;
  DecodeBufferRing ring;
};

TEST_F(DecodeBufferRingTest, BuffersTakeTurns) {
  ASSERT_EQ(ring.Create(&device, {.count = 3, .bytes = 1024, .memoryRegion = 5}), kResultOk);
  std::vector<VideoResource*> order;
  for (u32 i = 0; i < 4; ++i) {
    ASSERT_EQ(ring.Advance(&device), kResultOk);
    order.push_back(ring.GetCurrent());
    ASSERT_EQ(ring.Append(&device, "x", 1), kResultOk);
    ASSERT_EQ(ring.Advance(&device), kResultOk);  // still locked: stays, emptied
    EXPECT_EQ(ring.GetCurrent(), order.back());
    EXPECT_EQ(ring.GetUsed(), 0u);
    ASSERT_EQ(ring.UnlockCurrent(&device), kResultOk);
  }
  EXPECT_NE(order[0], order[1]);
  EXPECT_NE(order[1], order[2]);
  EXPECT_EQ(order[0], order[3]);
  EXPECT_EQ(ring.FindResource(order[1]), order[1]);
  EXPECT_EQ(ring.FindResource(nullptr), nullptr);

  device.failLock = 1;
  EXPECT_EQ(ring.Advance(&device), kResultFailed);
  EXPECT_EQ(ring.GetCurrent(), order[0]);
}

TEST_F(DecodeBufferRingTest, FixedBuffersRefuseWhatDoesNotFit) {
  ASSERT_EQ(ring.Create(&device, {.count = 2, .bytes = 1024, .memoryRegion = 5}), kResultOk);
  const std::vector<u8> data(1024, 7);
  ASSERT_EQ(ring.Append(&device, data.data(), 1019), kResultOk);
  EXPECT_EQ(ring.Append(&device, data.data(), 10), kResultFailed);
  EXPECT_EQ(ring.Append(&device, data.data(), 0xFFFFFFFF), kResultFailed);
  EXPECT_EQ(ring.GetUsed(), 1019u);
  EXPECT_EQ(ring.PadTo(&device, 10), kResultOk);
  EXPECT_EQ(ring.GetUsed(), 1019u);
  EXPECT_EQ(ring.PadTo(&device, 1025), kResultFailed);
  EXPECT_EQ(ring.PadTo(&device, 1024), kResultOk);
  EXPECT_EQ(Bytes()[1018], 7);
  EXPECT_EQ(Bytes()[1019], 0);
  EXPECT_EQ(ring.WriteWhole(&device, data.data(), 0), kResultOk);
  EXPECT_EQ(ring.GetUsed(), 1024u);
  EXPECT_EQ(ring.WriteWhole(&device, data.data(), 1025), kResultFailed);
}

TEST_F(DecodeBufferRingTest, GrowableBuffersKeepWhatWasAppended) {
  const DecodeBufferRing::Options options = {
      .count = 2, .bytes = 1048576, .memoryRegion = 5, .isGrowable = true};
  ASSERT_EQ(ring.Create(&device, options), kResultOk);
  const std::vector<u8> data(1500000 - 3, 7);
  ASSERT_EQ(ring.Append(&device, "abc", 3), kResultOk);

  device.failCreation = 1;
  EXPECT_EQ(ring.Append(&device, data.data(), u32(data.size())), kResultFailed);
  EXPECT_EQ(ring.GetUsed(), 3u);

  ASSERT_EQ(ring.Append(&device, data.data(), u32(data.size())), kResultOk);
  EXPECT_EQ(ring.GetCapacity(), 2097152u);
  EXPECT_EQ(ring.GetUsed(), 1500000u);
  EXPECT_EQ(std::memcmp(Bytes(), "abc\7", 4), 0);
  EXPECT_EQ(Bytes()[1499999], 7);
  EXPECT_EQ(device.liveResources, 2u);
}

TEST_F(DecodeBufferRingTest, OneBufferIsRenamed) {
  ASSERT_EQ(
      ring.Create(&device, {.count = 8, .bytes = 1024, .memoryRegion = 5, .takesTurns = false}),
      kResultOk);
  EXPECT_EQ(device.liveResources, 1u);
  device.locksAreBusy = true;
  bool isFree = false;
  EXPECT_EQ(ring.PeekNextFree(&device, &isFree), kResultOk);
  EXPECT_TRUE(isFree);
}

TEST_F(DecodeBufferRingTest, WordCopiesCopyAll) {
  ASSERT_EQ(ring.Create(&device, {.count = 2, .bytes = 1024, .memoryRegion = 5}), kResultOk);
  device.SetSetting(kSetting_OverrideKdxMemcpy, 1);
  ASSERT_EQ(ring.WriteWhole(&device, "0123456", 7), kResultOk);
  EXPECT_EQ(std::memcmp(Bytes(), "0123456", 7), 0);
}

TEST_F(DecodeBufferRingTest, FailedCreationLeavesNothing) {
  device.failCreation = 3;
  EXPECT_EQ(ring.Create(&device, {.count = 4, .bytes = 1024, .memoryRegion = 5}), kResultFailed);
  EXPECT_FALSE(ring.IsCreated());
  EXPECT_EQ(device.liveResources, 0u);
  EXPECT_EQ(ring.Advance(&device), kResultFailed);
  EXPECT_EQ(ring.Append(&device, "x", 1), kResultFailed);
  EXPECT_EQ(ring.WriteWhole(&device, "x", 1), kResultFailed);
}

TEST(SwapBytes32, LeavesTheRestAlone) {
  u8 data[] = {1, 2, 3, 4, 5, 6};
  u8 out[6];
  SwapBytes32(out, data, 6);
  EXPECT_EQ(std::memcmp(out, "\4\3\2\1\5\6", 6), 0);
  SwapBytes32(data, data, 4);
  EXPECT_EQ(std::memcmp(data, out, 6), 0);
}

class TieredBitstreamPoolTest : public testing::Test {
 protected:
  ~TieredBitstreamPoolTest() override {
    pool.Release(&device);
    EXPECT_EQ(device.liveResources, 0u);
  }
  Result Create(u32 count, bool takesTurns = true) {
    return pool.Create(&device, {.count = count,
                                 .largestBytes = 1843200,
                                 .baseBytes = 512000,
                                 .stepBytes = 51200,
                                 .memoryRegion = 5,
                                 .takesTurns = takesTurns});
  }
  // 0: refused
  u32 SelectedCapacity(u32 bytes) {
    return pool.Select(&device, bytes) == kResultOk ? pool.GetCurrentRing()->GetCapacity() : 0;
  }

  FakeVideoDevice device;
  TieredBitstreamPool pool;
};

TEST_F(TieredBitstreamPoolTest, ChoosesTheSmallestThatFits) {
  ASSERT_EQ(Create(32), kResultOk);
  EXPECT_EQ(device.liveResources, 32u);
  EXPECT_EQ(SelectedCapacity(1000), 563200u);
  EXPECT_EQ(pool.GetCurrentRing()->GetCount(), 22u);
  EXPECT_EQ(SelectedCapacity(563201), 614400u);
  EXPECT_EQ(pool.GetCurrentRing()->GetCount(), 8u);
  EXPECT_EQ(SelectedCapacity(614401), 665600u);
  EXPECT_GE(SelectedCapacity(1843200), 1843200u);
  EXPECT_TRUE(pool.GetCurrentResource()->locked);
  EXPECT_GE(SelectedCapacity(2000000), 1843200u);  // grows when that is written
}

TEST_F(TieredBitstreamPoolTest, SmallPoolsLeaveTiersOut) {
  ASSERT_EQ(Create(3), kResultOk);
  EXPECT_EQ(device.liveResources, 3u);
  EXPECT_GE(SelectedCapacity(600000), 1843200u);
}

TEST_F(TieredBitstreamPoolTest, WaitsForTheGpuOnlyWhenAllAreBusy) {
  ASSERT_EQ(Create(4), kResultOk);
  device.locksAreBusy = true;
  EXPECT_EQ(SelectedCapacity(1000), 563200u);
  device.isLost = true;
  EXPECT_EQ(SelectedCapacity(1000), 0u);
  device.isLost = false;
}

TEST_F(TieredBitstreamPoolTest, RenamingNeedsOneBufferForEachSize) {
  ASSERT_EQ(Create(32, false), kResultOk);
  EXPECT_EQ(device.liveResources, 4u);
  EXPECT_EQ(SelectedCapacity(614401), 665600u);
}

}  // namespace
}  // namespace roz
