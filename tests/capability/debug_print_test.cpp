#include "capability/afs/debug_print.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cstdlib>
#include <filesystem>
#include <fstream>
#include <sstream>
#include <string>

#include "standin/machine.h"

namespace roz {
namespace {

class DebugPrint : public testing::Test {
 protected:
  DebugPrint() {
    char name[] = "/tmp/debug_print_XXXXXX";
    folder_ = mkdtemp(name);
    GetMachine().temporaryFolder = folder_ + "/";
  }
  ~DebugPrint() override {
    SetDebugPrintOutputs(kDebugPrintNowhere);
    GetMachine().temporaryFolder = temporaryFolder_;
    std::filesystem::remove_all(folder_);
  }

  std::string ReadFile() {
    char name[64];
    std::snprintf(name, sizeof(name), "/AFSDebugPrintT%04xP%04x.txt", os::GetThreadId(),
                  os::GetProcessId());
    std::stringstream text;
    text << std::ifstream(folder_ + name).rdbuf();
    return text.str();
  }

 private:
  const std::string temporaryFolder_ = GetMachine().temporaryFolder;
  std::string folder_;
};

TEST_F(DebugPrint, GoesWhereItIsAskedTo) {
  testing::internal::CaptureStderr();
  AFSDebugPrint("nowhere\n");
  SetDebugPrintOutputs(kDebugPrintToFile);
  AFSDebugPrint("%s and %d\n", "100% of file", 1);
  EXPECT_EQ(testing::internal::GetCapturedStderr(), "");

  testing::internal::CaptureStderr();
  SetDebugPrintOutputs(kDebugPrintToDebugger | kDebugPrintToFile);
  AFSDebugPrint("both\n");
  const std::string shown = testing::internal::GetCapturedStderr();
  const std::string written = ReadFile();
  EXPECT_THAT(written, testing::MatchesRegex(
                           "<<\\[TIME\\] [0-9]+\\.[0-9]{3}s \\[THREAD\\] [0-9a-f]{4,} "
                           "\\[PID\\] [0-9a-f]{4,}>>    100% of file and 1\n<<.*>>    both\n"));
  EXPECT_TRUE(written.ends_with(shown) && shown.ends_with("    both\n")) << shown;
}

TEST_F(DebugPrint, CutsLongLines) {
  SetDebugPrintOutputs(kDebugPrintToFile);
  AFSDebugPrint("%s", std::string(5000, 'x').c_str());
  EXPECT_EQ(ReadFile().size(), 2047u);
}

}  // namespace
}  // namespace roz
