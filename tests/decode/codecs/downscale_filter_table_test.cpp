#include "decode/codecs/downscale_filter_table.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cmath>
#include <cstring>
#include <numeric>
#include <vector>

namespace roz {
namespace {

TEST(DownscaleFilterTable, SharpnessByRatio) {
  constexpr struct {
    f32 ratio, cutoff;
  } kRatios[] = {
      {0.5f, 0.501965f},                                          // a row of the table
      {0.4375f, 0.441439f},                                       // between two
      {0.25f, 0.2f},        {0.125f, 0.01f}, {0.0625f, -0.085f},  // below the table
      {0.9999f, 0.9999f},                                         // nearly no filter
  };
  for (const auto& c : kRatios) {
    EXPECT_NEAR(LookupScalerSharpness(c.ratio), c.cutoff, 0.0005f) << c.ratio;
  }
  EXPECT_TRUE(std::isfinite(LookupScalerSharpness(0.001f)));
}

TEST(DownscaleFilterTable, TapsOfAPhaseAddUpToOne) {
  for (const f32 cutoff : {0.01f, 0.5f, 1.0f, 1.5f}) {
    const ScalerPhases phases = DesignScalerPhases(cutoff);
    for (const auto& taps : phases) {
      EXPECT_NEAR(std::accumulate(taps.begin(), taps.end(), 0.0), 1, 1e-5);
    }
    // Halfway between two samples, both sides count alike.
    for (u32 i = 0; i < 8; ++i) EXPECT_NEAR(phases[8][i], phases[8][7 - i], 1e-6);
  }
}

TEST(DownscaleFilterTable, BlocksLayout) {
  DownscaleFilterTable table;
  table.sourceWidth = 1920;
  table.sourceHeight = 1080;
  for (const auto& [width, height] : {std::pair(1920, 540), {960, 1080}, {0, 540}, {960, 0}}) {
    EXPECT_EQ(table.Update(width, height), kResultNotHandled);
  }
  EXPECT_EQ(std::ranges::count(table.GetBytes(), 0), 4608);

  ASSERT_EQ(table.Update(480, 540), kResultOk);
  std::vector<u16> words(2304);
  ASSERT_EQ(table.GetBytes().size(), 4608u);
  std::memcpy(words.data(), table.GetBytes().data(), 4608);
  const ScalerPhases vertical = DesignScalerPhases(LookupScalerSharpness(0.5f)),
                     horizontal = DesignScalerPhases(LookupScalerSharpness(0.25f));
  bool hasNegative = false;
  for (u32 phase = 0; phase < 9; ++phase) {
    const std::span<const u16> half(&words[phase * 256], 128);
    for (u32 i = 0; i < 16; ++i) {
      // 12 bits with a sign, the next value up.
      const f32 tap = i < 8 ? vertical[phase][i] : horizontal[phase][i - 8];
      const i32 value = half[i] < 2048 ? half[i] : half[i] - 4096;
      EXPECT_GE(value, tap * 1024);
      EXPECT_LT(value - 1, tap * 1024);
      hasNegative = hasNegative || value < 0;
    }
    EXPECT_TRUE(std::ranges::all_of(half.subspan(16), [](u16 word) { return word == 0; }));
    EXPECT_TRUE(std::ranges::equal(half, std::span(&words[phase * 256 + 128], 128)));
  }
  EXPECT_TRUE(hasNegative);
}

}  // namespace
}  // namespace roz
