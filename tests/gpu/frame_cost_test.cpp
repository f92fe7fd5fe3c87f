#include <gtest/gtest.h>

#include "tests/gpu/frame_roads.h"

namespace roz {
namespace {

TEST(FrameCost, FramesAreSubmittedOnceWithoutWaitingOrAllocating) {
  for (const FrameRoadEntry& entry : GetFrameRoads()) {
    SCOPED_TRACE(entry.name);
    const std::unique_ptr<FrameRoad> road = entry.make();
    FrameCost cost;
    EXPECT_TRUE(road->Open() && road->Measure(16, &cost));
    // Threads that end what the first frames began may allocate while the next ones are measured.
    for (u32 i = 0; i < 3 && (i == 0 || cost.allocations != 0); ++i) {
      EXPECT_TRUE(road->Measure(8, &cost));
    }
    EXPECT_EQ(cost.submissions, entry.submissions);
    EXPECT_EQ(cost.waitingLocks, 0u);
    EXPECT_EQ(cost.allocations, 0u);
    EXPECT_EQ(cost.milliseconds, entry.milliseconds);
    if (entry.bytes != 0) {
      EXPECT_EQ(cost.bytes, entry.bytes);
    }
    road->Close();
  }
}

}  // namespace
}  // namespace roz
