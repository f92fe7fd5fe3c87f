#include <gtest/gtest.h>

#include "standin/engine_queues.h"
#include "standin/gpu.h"
#include "standin/machine.h"
#include "standin/overruns.h"

namespace {

// What no GPU would run fails the test that sent it.
class RefusedWork : public testing::EmptyTestEventListener {
  void OnTestEnd(const testing::TestInfo&) override {
    EXPECT_EQ(roz::FakeGpu::refusedDispatches.exchange(0), 0u)
        << "dispatches came without the state of compute work";
    EXPECT_EQ(roz::FakeGpu::misplacedPatches.exchange(0), 0u)
        << "patch entries name words that hold no address";
    for (const std::string& overrun : roz::TakeOverruns()) ADD_FAILURE() << overrun;
    EXPECT_EQ(roz::EngineQueues::TakeComplaints(), "");
  }
};

}  // namespace

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  roz::GetMachine().whileAsleep = roz::EngineQueues::LetAllGoOn;
  testing::UnitTest::GetInstance()->listeners().Append(new RefusedWork);
  return RUN_ALL_TESTS();
}
