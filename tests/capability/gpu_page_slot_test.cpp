#include "capability/support/gpu_page_slot.h"

#include <gtest/gtest.h>

#include "platform/guid.h"
#include "standin/fake_device.h"

namespace roz {
namespace {

TEST(GpuPageSlots, ComeFromOneClearedPage) {
  FakeVideoDevice device;
  device.gpuPageSlots = std::make_unique<GpuPageSlotPool>();
  GpuPageSlotPool& pool = *device.gpuPageSlots;
  pool.freeSlots[0] = 40;
  pool.freeSlots[1] = 44;
  pool.freeCount = 2;

  GpuPageSlot first, second, third;
  device.failCreation = 1;
  EXPECT_EQ(first.Acquire(&device), kResultFailed);
  EXPECT_EQ(first.Acquire(&device), kResultOk);
  EXPECT_EQ(first.value, 44u);
  EXPECT_EQ(first.Acquire(&device), kResultFailed);
  first.acquired = false;
  first.detached = true;
  EXPECT_EQ(first.Acquire(&device), kResultOk);
  EXPECT_FALSE(first.detached);
  pool.usedCount = 1;
  EXPECT_EQ(second.Acquire(&device), kResultOk);
  EXPECT_EQ(second.value, 40u);
  EXPECT_EQ(second.page, first.page);
  EXPECT_EQ(third.Acquire(&device), kResultFailed);
  EXPECT_EQ(pool.usedCount, 2u);

  pool.freeCount = 1;
  pool.usedCount = 1024;
  EXPECT_EQ(third.Acquire(&device), kResultFailed);
  EXPECT_FALSE(third.acquired);
}

TEST(MemoryPools, HaveTheirKindInTheGuid) {
  constexpr Guid kFirst = {
      0x92DD79A9, 0x673D, 0x42FC, {0xB1, 0xC8, 0x4A, 0x4E, 0x13, 0x13, 0x0A, 0x0C}};
  constexpr Guid kSecond = {
      0xBE625065, 0xC56A, 0x4A9A, {0x95, 0xFF, 0xE5, 0xC1, 0x29, 0x57, 0x0A, 0xFC}};
  Guid other = kFirst;
  other.data4[7] ^= 1;
  EXPECT_EQ(ClassifyGuid(kFirst), 1u);
  EXPECT_EQ(ClassifyGuid(kSecond), 2u);
  EXPECT_EQ(ClassifyGuid(other), 0u);
  EXPECT_EQ(ClassifyGuid({}), 0u);
}

}  // namespace
}  // namespace roz
