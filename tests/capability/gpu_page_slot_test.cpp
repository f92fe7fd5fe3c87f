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

}  // namespace
}  // namespace roz
