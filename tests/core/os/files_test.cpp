#include "core/os/files.h"

#include <gtest/gtest.h>
#include <stdlib.h>

#include <string>

#include "core/os/displays.h"
#include "standin/machine.h"

namespace roz {
namespace {

class Files : public testing::Test {
 protected:
  Files() {
    char folder[] = "/tmp/roz-files-XXXXXX";
    path_ = std::string(mkdtemp(folder)) + "/dump.bin";
  }
  ~Files() override {
    std::remove(path_.c_str());
    std::remove(path_.substr(0, path_.rfind('/')).c_str());
  }

  // Writes the text; answers where it began, or -1.
  long Write(u32 flags, const char* text) {
    std::FILE* const file = OpenFile(path_.c_str(), false, flags);
    if (file == nullptr) return -1;
    const long start = std::ftell(file);
    std::fputs(text, file);
    std::fclose(file);
    return start;
  }

  std::string Read() {
    std::FILE* const file = OpenFile(path_.c_str(), false, kOpenRead | kOpenRandom);
    if (file == nullptr) return "no file";
    char text[32] = {};
    const size_t length = std::fread(text, 1, sizeof(text), file);
    std::fclose(file);
    return std::string(text, length);
  }

  std::string path_;
};

TEST_F(Files, AreEmptiedOrContinued) {
  EXPECT_EQ(Read(), "no file");
  EXPECT_EQ(Write(kOpenWrite | kOpenAppend, "one"), 0);
  EXPECT_EQ(Write(kOpenWrite | kOpenAppend, "two"), 3);
  EXPECT_EQ(Read(), "onetwo");
  EXPECT_EQ(Write(kOpenWrite, "new"), 0);
  EXPECT_EQ(Read(), "new");
}

TEST(Displays, AreSummedAndFoundByWindow) {
  const std::vector<os::Display> before = GetMachine().displays;
  GetMachine().displays = {
      {"off", false, 1, {800, 600}}, {"one", true, 2, {1920, 1080}}, {"two", true, 3, {1280, 720}}};
  u64 pixels = 0;
  EXPECT_TRUE(GetTotalDesktopPixels(&pixels));
  EXPECT_EQ(pixels, 2'995'200u);
  EXPECT_EQ(QueryMonitorForWindow(nullptr, 1), 2u);

  GetMachine().displays.clear();
  EXPECT_FALSE(GetTotalDesktopPixels(&pixels));
  EXPECT_EQ(QueryMonitorForWindow(nullptr, 1), 1u);
  GetMachine().displays = before;
}

}  // namespace
}  // namespace roz
