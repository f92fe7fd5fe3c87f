#include <gtest/gtest.h>

#include "tests/gpu/frame_roads.h"

namespace roz {
namespace {

TEST(FrameCost, FramesAreSubmittedOnceWithoutWaitingOrAllocating) {
  for (const FrameRoadEntry& entry : GetFrameRoads()) {
    SCOPED_TRACE(entry.name);
    const std::unique_ptr<FrameRoad> road = entry.make();
    FrameCost cost;
    EXPECT_TRUE(road->Open() && road->Measure(16, &cost) && road->Measure(8, &cost));
    EXPECT_EQ(cost.submissions, entry.submissions);
    EXPECT_EQ(cost.waitingLocks, 0u);
    EXPECT_EQ(cost.allocations, 0u);
    road->Close();
  }
}

}  // namespace
}  // namespace roz
