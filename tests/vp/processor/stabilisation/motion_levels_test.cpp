/*
 * Checks the sizes, block counts and searched range that MakeLevelTable works out for a picture.
 * Describe writes a whole table as one line of text, so that a case is a line to compare. Level 0
 * is the full picture and higher levels are smaller. Sparse tables double up from a height of 64,
 * while dense ones halve the picture again and again.
 */
#include "vp/processor/stabilisation/motion_levels.h"

#include <gtest/gtest.h>

#include <cstdio>
#include <string>

namespace roz {
namespace {

// "1920x1080:59x32 ...[2-4]": sizes, their blocks, the levels that are searched.
std::string Describe(const LevelTable& table) {
  std::string text;
  char part[64];
  for (u32 i = 0; i <= table.last; ++i) {
    const PyramidLevel& level = table.levels[i];
    EXPECT_EQ(level.index, i);
    std::snprintf(part, sizeof part, "%ux%u:%ux%u ", level.width, level.height, level.blocksAcross,
                  level.blocksDown);
    text += part;
  }
  std::snprintf(part, sizeof part, "[%u-%u]", table.bottom, table.top);
  return text + part;
}

TEST(MotionLevels, DoubleUntilTheFullPicture) {
  // For 1920x1080 the smallest width is 64 * 1920 / 1080 = 113.8, cut to 113, and doubles up to
  // 904 before the full picture. Blocks are whole 32s less one, but at least one: 1920 / 32 - 1 =
  // 59. Half blocks turn 11x7 into 23x15, twice the count and one more. A top beyond the last
  // level is cut to it, and a bottom above the top is lowered to the top.
  const struct {
    const char* name;
    LevelOptions options;
    const char* levels;
  } kCases[] = {{"full HD",
                 {.width = 1920, .height = 1080},
                 "1920x1080:59x32 904x512:27x15 452x256:13x7 226x128:6x3 113x64:2x1 [2-4]"},
                {"SD",
                 {.width = 720, .height = 480},
                 "720x480:21x14 384x256:11x7 192x128:5x3 96x64:2x1 [1-3]"},
                {"near", {.width = 160, .height = 90}, "160x90:4x1 113x64:2x1 [0-1]"},
                {"narrow",
                 {.width = 70, .height = 1080},
                 "70x1080:1x32 32x512:1x15 16x256:1x7 8x128:1x3 4x64:1x1 [2-4]"},
                {"lower than the smallest", {.width = 64, .height = 48}, "64x48:1x1 [0-0]"},
                {"half blocks",
                 {.width = 720, .height = 480, .hasHalfBlocks = {true, false, true}},
                 "720x480:21x14 384x256:23x15 192x128:5x3 96x64:5x3 [1-3]"},
                {"chosen levels",
                 {.width = 720, .height = 480, .top = 9, .bottom = 0},
                 "720x480:21x14 384x256:11x7 192x128:5x3 96x64:2x1 [0-3]"},
                {"wrong order",
                 {.width = 720, .height = 480, .top = 1, .bottom = 2},
                 "720x480:21x14 384x256:11x7 192x128:5x3 96x64:2x1 [1-1]"}};
  for (const auto& test : kCases) {
    SCOPED_TRACE(test.name);
    const LevelTable table = MakeLevelTable(test.options);
    EXPECT_EQ(Describe(table), test.levels);
    const PyramidLevel& top = table.levels[table.top];
    // The top level has room for one more block each way, so 2x1 gives six.
    EXPECT_EQ(top.blockCount, (top.blocksAcross + 1) * (top.blocksDown + 1));
    for (u32 i = 0; i <= table.last; ++i) {
      const PyramidLevel& level = table.levels[i];
      // Widths are cut to whole pixels, so the product may miss: 1080 / 64 * 113 is about 1907,
      // not 1920.
      EXPECT_NEAR(level.scaleX * f32(level.width), f32(table.levels[0].width), 20);
      EXPECT_NEAR(level.scaleY * f32(level.height), f32(table.levels[0].height), 1);
    }
  }
}

TEST(MotionLevels, CoverTheWholePictureWhenDense) {
  // Dense blocks are rounded up to reach the edge: 1080 / 16 = 67.5 gives 68 rows. There is no
  // spare row or column in blockCount.
  LevelOptions options = {.width = 1920, .height = 1080, .isDense = true, .blockSize = 16};
  options.mode = 1;
  options.firstOption = 2;
  const LevelTable table = MakeLevelTable(options);
  EXPECT_EQ(Describe(table),
            "1920x1080:120x68 960x540:60x34 480x270:30x17 240x135:15x9 120x67:8x5 60x33:4x3 "
            "30x16:2x1 [0-1]");
  EXPECT_EQ(table.levels[0].option, 2u);
  EXPECT_EQ(table.levels[1].option, 1u);
  EXPECT_EQ(table.levels[1].blockCount, 60u * 34);
  EXPECT_EQ(table.levels[1].tileWords, 4u);
}

}  // namespace
}  // namespace roz
