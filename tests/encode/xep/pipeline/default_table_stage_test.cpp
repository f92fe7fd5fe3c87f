#include "encode/xep/pipeline/default_table_stage.h"

#include <filesystem>
#include <string>

#include "gpu/byte_buffer.h"
#include "gpu/surfaces/surface_base.h"
#include "platform/os.h"
#include "standin/machine.h"
#include "tests/encode/xep/pipeline/xep_stages.h"

namespace roz {
namespace {

class TableStage : public DefaultTableStage {
 public:
  using DefaultTableStage::DefaultTableStage, DefaultTableStage::LoadDefaultTableFile;
  using DefaultTableStage::table_, DefaultTableStage::tableSize_;
};

struct DefaultTableStageTest : XepStagesTest {
  DefaultTableStageTest() : previousFolder(GetMachine().temporaryFolder) {
    GetMachine().temporaryFolder += "default_tables/";
    std::filesystem::create_directories(GetMachine().temporaryFolder + "Windows/System32");
  }
  ~DefaultTableStageTest() override {
    stage.Release(&device);
    std::filesystem::remove_all(GetMachine().temporaryFolder);
    GetMachine().temporaryFolder = previousFolder;
  }

  // Records are {kind, id, size, data}.
  void WriteFile(u32 versionWord, u32 minorVersion, std::vector<u32> records) {
    std::vector<u32> words(32);
    words[0] = versionWord;
    words[1] = minorVersion;
    words.insert(words.end(), records.begin(), records.end());
    std::FILE* const file = os::OpenFile((os::GetSystemFolder() + "orxefctb.dat").c_str(), "wb");
    ASSERT_NE(file, nullptr);
    std::fwrite(words.data(), sizeof(u32), words.size(), file);
    std::fclose(file);
  }

  const std::string previousFolder;
  TableStage stage{*generation};
};

TEST_F(DefaultTableStageTest, FindsTheTableBehindOthers) {
  WriteFile(0x00070001, 0, {1, 5, 4, 50, 2, 6, 8, 60, 61, 1, 6, 8, 70, 71});
  ASSERT_EQ(stage.LoadDefaultTableFile(&device, 6), kResultOk);
  EXPECT_EQ(stage.tableSize_, 8u);
  const u32* const data = reinterpret_cast<const u32*>(device.GetPixels(stage.table_));
  EXPECT_EQ(data[0], 70u);
  EXPECT_EQ(data[1], 71u);
}

TEST_F(DefaultTableStageTest, RefusesDamagedFiles) {
  struct Case {
    const char* name;
    u32 versionWord, minorVersion;
    std::vector<u32> records;
  };
  for (const Case& c : {Case{"version 2", 2, 0, {1, 6, 4, 1}},
                        {"version 1.1", 1, 1, {1, 6, 4, 1}},
                        {"no such table", 1, 0, {1, 5, 4, 1}},
                        {"half a record", 1, 0, {1, 5, 4, 1, 1, 6}},
                        {"data that ends early", 1, 0, {1, 6, 8, 1}},
                        {"a size that leads back", 1, 0, {1, 5, 0xFFFFFFF4, 1, 6, 4, 1}},
                        {"an empty table", 1, 0, {1, 6, 0}}}) {
    WriteFile(c.versionWord, c.minorVersion, c.records);
    EXPECT_EQ(stage.LoadDefaultTableFile(&device, 6), kResultFailed) << c.name;
  }
}

}  // namespace
}  // namespace roz
