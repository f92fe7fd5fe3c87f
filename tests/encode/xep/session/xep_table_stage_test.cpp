/*
 * Checks how the mode and options of a sequence pick a table id, and what the stage built on that
 * choice adds to a picture request. The first two tests hand plain parameter blocks to the
 * choosing functions. The others select default tables on a stage and, where that succeeds, link
 * it in front of the fixture's last stage and read the package ids of processed requests. The
 * stage remembers between requests what it has announced, so the order of the runs within a test
 * matters.
 */
#include "encode/xep/session/xep_table_stage.h"

#include <filesystem>

#include "gpu/surfaces/surface_base.h"
#include "platform/os.h"
#include "standin/machine.h"
#include "tests/encode/xep/pipeline/xep_stages.h"

namespace roz {
namespace {

TEST(XepTableStage, ChoosesTheTableOfAnH264Stream) {
  struct Case {
    u32 mode, optionA, optionD;
    i32 tableId;
  };
  // Several cases differ in one value to pin down what decides: with mode 2 and option A 2, option
  // D 2 gives table 3 but option D 1 gives 0.
  for (const Case& c : {Case{0, 4, 2, 0}, Case{5, 4, 0, 1}, Case{4, 0, 2, 2}, Case{6, 2, 2, 0},
                        Case{2, 2, 2, 3}, Case{2, 2, 1, 0}, Case{2, 4, 2, 6}, Case{8, 4, 1, 3},
                        Case{7, 0, 1, 2}, Case{1, 1, 2, 0}, Case{3, 3, 2, 0}}) {
    const H264SequenceBlock sequence = {
        .sequenceModeCode = c.mode, .tableConfig = {.optionA = c.optionA, .optionD = c.optionD}};
    // The inputs are printed without separators, so a failure for mode 5, option A 4 and option D
    // 0 reads "540".
    EXPECT_EQ(H264TableIdFromParameters(sequence), c.tableId) << c.mode << c.optionA << c.optionD;
  }
}

TEST(XepTableStage, ChoosesTheTableOfAnHevcStream) {
  struct Case {
    u32 mode, optionA, optionB, optionD, optionF, highBitDepth, optionH;
    i32 tableId;
  };
  // -1 and 0 are different answers and must stay apart. With mode 2, option A 0 and option B 1, a
  // highBitDepth of 0 gives table 2, 1 gives -1 and 2 gives 0.
  for (const Case& c :
       {Case{0, 4, 1, 0, 4, 0, 0, 0},  Case{1, 4, 0, 0, 0, 0, 0, 1},  Case{1, 4, 0, 0, 4, 0, 0, 0},
        Case{2, 0, 1, 0, 0, 0, 0, 2},  Case{2, 0, 1, 0, 0, 1, 0, -1}, Case{2, 0, 1, 0, 0, 2, 0, 0},
        Case{3, 0, 1, 1, 0, 1, 0, 2},  Case{3, 0, 1, 2, 0, 0, 0, 0},  Case{3, 0, 1, 1, 4, 1, 0, -1},
        Case{3, 0, 1, 1, 1, 1, 0, 0},  Case{3, 4, 1, 0, 4, 1, 0, 1},  Case{3, 4, 1, 0, 4, 0, 0, -1},
        Case{3, 4, 1, 0, 3, 1, 0, -1}, Case{3, 2, 1, 0, 4, 0, 0, 0},

        Case{4, 2, 0, 2, 0, 0, 0, 3},  Case{4, 2, 0, 2, 0, 1, 0, 2},  Case{4, 2, 0, 2, 0, 2, 0, 0},
        Case{4, 2, 0, 2, 4, 0, 0, 5},  Case{4, 2, 0, 2, 4, 0, 3, 7},  Case{4, 2, 0, 1, 4, 0, 0, -1},
        Case{4, 2, 0, 1, 4, 1, 0, 0},  Case{5, 4, 0, 2, 0, 0, 0, 6},  Case{5, 4, 0, 2, 0, 1, 0, -1},
        Case{5, 4, 0, 2, 4, 1, 0, 6},  Case{5, 4, 0, 2, 4, 0, 0, 0},  Case{6, 0, 0, 0, 0, 0, 0, 2},
        Case{6, 0, 0, 0, 0, 1, 0, -1}, Case{6, 0, 0, 1, 0, 1, 0, 2},  Case{6, 0, 0, 2, 0, 0, 0, 0},
        Case{7, 0, 0, 0, 4, 1, 0, 10}, Case{7, 0, 0, 0, 4, 1, 1, 11}, Case{7, 0, 0, 1, 4, 1, 1, -1},
        Case{7, 0, 0, 0, 3, 0, 0, 0},  Case{4, 4, 0, 0, 0, 2, 0, 3},  Case{4, 4, 0, 1, 4, 1, 0, 8},
        Case{4, 4, 0, 1, 4, 1, 1, 9},  Case{4, 4, 0, 1, 4, 0, 0, 0},  Case{8, 1, 0, 0, 4, 0, 0, -1},
        Case{8, 3, 0, 0, 0, 0, 0, 0}}) {
    const HevcSequenceBlock sequence = {
        .sequenceMode = c.mode,
        .tableConfig = {.optionA = c.optionA, .optionB = c.optionB, .optionD = c.optionD},
        .tableParams = {
            .optionF = c.optionF, .highBitDepth = c.highBitDepth, .optionH = c.optionH}};
    // optionH is not printed: the cases for ids 8 and 9 both read "4 40141" and are told apart by
    // the expected id.
    EXPECT_EQ(HevcTableIdFromParameters(sequence), c.tableId)
        << c.mode << " " << c.optionA << c.optionB << c.optionD << c.optionF << c.highBitDepth;
  }
}

struct XepTableStageTest : XepStagesTest {
  std::vector<u32> Run(Result expected = kResultOk) {
    XepH264PictureRequest* const request = NewPicture();
    EXPECT_EQ(stage.Process(&device, request), expected);
    // The ids are collected after a failed Process too, and before Recycle gives the request back.
    std::vector<u32> ids;
    for (const auto& package : GetPackages(*request)) ids.push_back(package.id);
    request->Recycle(&device);
    return ids;
  }
  XepTableStage stage{*generation};
};

TEST_F(XepTableStageTest, TellsTheFirmwareOnceAndAgainAfterAFailure) {
  const std::vector<u32> configuration = {0x0C, 0x0D};
  ASSERT_EQ(stage.SelectDefaultTables(&device, HevcSequenceBlock()), kResultOk);
  stage.SetNext(&last);
  // The failure comes from the stage behind this one, when the configuration is already in the
  // request. Since that request did not get through, the next one has to carry the same two
  // packages again.
  last.result = kResultOutOfMemory;
  EXPECT_EQ(Run(kResultOutOfMemory), configuration);
  last.result = kResultOk;
  EXPECT_EQ(Run(), configuration);
  // After one success the configuration is not repeated.
  EXPECT_EQ(Run(), std::vector<u32>());
  stage.Release(&device);
}

TEST_F(XepTableStageTest, NamesTheTableWithEveryRequest) {
  const std::string previousFolder = GetMachine().temporaryFolder;
  // The system folder is looked up below the temporary folder, so this has to change before
  // GetSystemFolder is called. A folder of its own keeps the table file away from the test that
  // expects none.
  GetMachine().temporaryFolder += "table_stage/";
  std::filesystem::create_directories(GetMachine().temporaryFolder + "Windows/System32");
  u32 words[32 + 4] = {1};  // a header, and a record with one word
  std::ranges::copy(std::initializer_list<u32>{1, 2, 4, 99}, words + 32);
  std::FILE* const file = os::OpenFile((os::GetSystemFolder() + "orxefctb.dat").c_str(), "wb");
  ASSERT_NE(file, nullptr);
  std::fwrite(words, sizeof(words), 1, file);
  std::fclose(file);

  // Selecting needs the file to be in place already; without it the same call returns
  // kResultFailed.
  EXPECT_EQ(stage.SelectDefaultTables(&device, H264SequenceBlock{.sequenceModeCode = 1}),
            kResultOk);
  stage.SetNext(&last);
  EXPECT_EQ(Run(), (std::vector<u32>{0x0C, 0x0D, 0x0E}));
  // 0x0E comes with both requests, unlike the configuration, which the first one has delivered.
  EXPECT_EQ(Run(), std::vector<u32>{0x0E});
  stage.Release(&device);

  std::filesystem::remove_all(GetMachine().temporaryFolder);
  GetMachine().temporaryFolder = previousFolder;
}

TEST_F(XepTableStageTest, RefusesStreamsWithoutATable) {
  // These are the values of a case above that yields -1, which the stage reports as not handled
  // rather than failed.
  EXPECT_EQ(stage.SelectDefaultTables(&device, HevcSequenceBlock{.sequenceMode = 8,
                                                                 .tableConfig = {.optionA = 1},
                                                                 .tableParams = {.optionF = 4}}),
            kResultNotHandled);
  EXPECT_EQ(stage.SelectDefaultTables(&device, H264SequenceBlock{.sequenceModeCode = 1}),
            kResultFailed)
      << "there is no file with tables";
}

}  // namespace
}  // namespace roz
