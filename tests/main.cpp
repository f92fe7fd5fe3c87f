#include <gtest/gtest.h>

#include "standin/complaints.h"
#include "standin/engine_queues.h"
#include "standin/machine.h"

namespace {

// What no host or GPU could go on with fails the test that sent it.
class Complaints : public testing::EmptyTestEventListener {
  void OnTestEnd(const testing::TestInfo&) override {
    for (const std::string& complaint : roz::TakeComplaints()) ADD_FAILURE() << complaint;
  }
};

}  // namespace

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  roz::GetMachine().whileAsleep = roz::EngineQueues::LetAllGoOn;
  testing::UnitTest::GetInstance()->listeners().Append(new Complaints);
  return RUN_ALL_TESTS();
}
