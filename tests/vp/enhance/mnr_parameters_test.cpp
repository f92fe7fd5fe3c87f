#include <gtest/gtest.h>

#include "vp/enhance/adaptivity/mnr_parameters.h"

namespace roz {
namespace {

TEST(MnrParameters, GrowWithTheStrength) {
  const struct {
    f32 strength;
    i32 threshold, range, gain, hasSecondRun;
  } rows[] = {{0, 0, 0, 0, 0},       {0.25f, 25, 4, 15, 0}, {0.5f, 30, 5, 30, 0},
              {0.75f, 43, 8, 48, 1}, {1, 55, 10, 66, 1},    {1.5f, 0, 0, 0, 0}};
  for (const auto& row : rows) {
    SCOPED_TRACE(row.strength);
    MnrParameters parameters;
    ComputeMnrParameters(720, 480, row.strength, parameters);
    EXPECT_EQ(parameters.thresholds[0], row.threshold);
    EXPECT_EQ(parameters.range, row.range);
    EXPECT_EQ(parameters.gain, row.gain);
    EXPECT_EQ(parameters.hasSecondRun, row.hasSecondRun);
  }
}

TEST(MnrParameters, GiveWeightsThatFall) {
  MnrParameters parameters;
  ComputeMnrParameters(1920, 1080, 1, parameters);
  f32 table[64];
  FillMnrConstants(table, parameters, 0.1f);
  EXPECT_EQ(table[0], 1);
  for (u32 i = 1; i < 32; ++i) EXPECT_LT(table[i], table[i - 1]);
  EXPECT_EQ(table[31], 0);
  EXPECT_FLOAT_EQ(table[40], 0.35f * 1.8f + 0.25f);
  FillMnrConstants(table, parameters, 0);
  EXPECT_EQ(table[0], 0);
}

}  // namespace
}  // namespace roz
