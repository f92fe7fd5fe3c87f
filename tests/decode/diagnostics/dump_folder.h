#pragma once

#include <gtest/gtest.h>

#include <cstring>
#include <filesystem>
#include <fstream>
#include <iterator>
#include <set>
#include <string>
#include <vector>

#include "core/settings/driver_settings.h"
#include "standin/machine.h"

namespace roz {

// The dump folder is empty and a test's own.
class DumpFolder : public testing::Test {
 protected:
  DumpFolder() {
    char name[] = "/tmp/decode_dumps_XXXXXX";
    folder_ = mkdtemp(name);
    GetMachine().temporaryFolder = folder_ + "/";
  }
  ~DumpFolder() override {
    settings_.ReleaseLogLevels();
    GetMachine().temporaryFolder = temporaryFolder_;
    std::filesystem::remove_all(folder_);
  }

  // Two hexadecimal digits for each of the decoder's six levels.
  void SetLogLevels(const char* levels) {
    auto& key = GetMachine().registry["SYSTEM\\Dumps\\DXVA"];
    key = {{"KdxDebugLogLevels", {levels, levels + std::strlen(levels) + 1}, os::kRegistryText}};
    ASSERT_EQ(settings_.ReadSettings("\\Registry\\Machine\\SYSTEM\\Dumps"), kResultOk);
    settings_.ApplyLogLevels();
    GetMachine().registry.erase("SYSTEM\\Dumps\\DXVA");
  }

  std::set<std::string> GetFiles() const {
    std::set<std::string> names;
    for (const auto& entry : std::filesystem::directory_iterator(folder_)) {
      names.insert(entry.path().filename());
    }
    return names;
  }
  void RemoveFiles() {
    for (const std::string& name : GetFiles()) std::filesystem::remove(folder_ + "/" + name);
  }

  std::vector<u8> ReadFile(const std::string& name) const {
    std::ifstream file(folder_ + "/" + name, std::ios::binary);
    EXPECT_TRUE(file.is_open()) << name;
    return {std::istreambuf_iterator<char>(file), {}};
  }

 private:
  const std::string temporaryFolder_ = GetMachine().temporaryFolder;
  std::string folder_;
  DriverSettings settings_;
};

}  // namespace roz
