#include <gtest/gtest.h>
#include <stdlib.h>

#include <filesystem>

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

// Several of these programs run side by side: each has files of its own.
class TemporaryFolder {
 public:
  TemporaryFolder() {
    if (mkdtemp(path_.data()) != nullptr) roz::GetMachine().temporaryFolder = path_ + "/";
  }
  ~TemporaryFolder() {
    std::error_code ignored;
    std::filesystem::remove_all(path_, ignored);
  }

 private:
  std::string path_ = "/tmp/roz-test-XXXXXX";
};

}  // namespace

int main(int argc, char** argv) {
  testing::InitGoogleTest(&argc, argv);
  const TemporaryFolder folder;
  roz::GetMachine().whileAsleep = roz::EngineQueues::LetAllGoOn;
  testing::UnitTest::GetInstance()->listeners().Append(new Complaints);
  return RUN_ALL_TESTS();
}
